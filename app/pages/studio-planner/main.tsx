/*
 * Starts the planner page; takeUp is called before the first render.
 */
import { createRoot } from 'react-dom/client';
import '../shared/tokens.css';
import './planner.css';
import { takeUp } from './booking.ts';
import { Planner } from './Planner.tsx';

takeUp();
createRoot(document.getElementById('planner')!).render(<Planner />);
