/*
 * Mounts the page, starts its updates, and hands lossOf to the window's guards, so that closing
 * over unsaved edits can ask in the page first.
 */
import { createRoot } from 'react-dom/client';
import { holdWindow } from '../shared/holdWindow.ts';
import { tellLoss } from '../shared/losses.ts';
import '../shared/tokens.css';
import './scheduler.css';
import { askToDiscard, lossOf, opened } from './opened.ts';
import { Scheduler } from './Scheduler.tsx';
import { stayUpToDate } from './state.ts';

createRoot(document.getElementById('scheduler')!).render(<Scheduler />);
stayUpToDate();
holdWindow(lossOf, (_loss, close) => askToDiscard(close));
tellLoss(lossOf, [opened]);
