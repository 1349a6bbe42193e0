import { createRoot } from 'react-dom/client';
import '../shared/tokens.css';
import './scheduler.css';
import { Scheduler } from './Scheduler.tsx';

createRoot(document.getElementById('scheduler')!).render(<Scheduler />);
