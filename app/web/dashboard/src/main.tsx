/*
 * Mounts the dashboard in the page's `root` element, which must exist.
 */
import { createRoot } from 'react-dom/client';
import './look.css';
import './kit/kit.css';
import './frame/frame.css';
import { DashboardApp } from './DashboardApp.tsx';

createRoot(document.getElementById('root')!).render(<DashboardApp />);
