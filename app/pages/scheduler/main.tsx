import { createRoot } from 'react-dom/client';
import '../shared/tokens.css';
import './scheduler.css';
import { Scheduler } from './Scheduler.tsx';
import { stayUpToDate } from './state.ts';

createRoot(document.getElementById('scheduler')!).render(<Scheduler />);
stayUpToDate();
