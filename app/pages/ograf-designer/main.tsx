import { createRoot } from 'react-dom/client';
import { holdWindow } from '../shared/holdWindow.ts';
import '../shared/tokens.css';
import './designer.css';
import { bench } from './bench.ts';
import { Designer } from './Designer.tsx';

createRoot(document.getElementById('designer')!).render(<Designer />);
holdWindow(
  () => (bench.get().isChanged ? 'This graphic is not saved yet.' : ''),
  (_loss, close) => bench.set({ leave: close }),
);
