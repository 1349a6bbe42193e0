/*
 * Starts the live connections, then mounts the export view in the `export` element.
 */
import { createRoot } from 'react-dom/client';
import '../shared/tokens.css';
import '../shared/look/outputs.css';
import './export.css';
import { ExportRender } from './ExportRender.tsx';
import { goLive } from './live.ts';

goLive();
createRoot(document.getElementById('export')!).render(<ExportRender />);
