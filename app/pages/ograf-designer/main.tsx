/*
 * Renders the designer, gives lossOf to both window guards, and keeps the close function from
 * holdWindow in the bench as leave.
 */
import { createRoot } from 'react-dom/client';
import { holdWindow } from '../shared/holdWindow.ts';
import { tellLoss } from '../shared/losses.ts';
import '../shared/tokens.css';
import './designer.css';
import { bench, lossOf } from './bench.ts';
import { Designer } from './Designer.tsx';

createRoot(document.getElementById('designer')!).render(<Designer />);
holdWindow(lossOf, (_loss, close) => bench.set({ leave: close }));
tellLoss(lossOf, [bench]);
