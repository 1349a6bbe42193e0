import { createRoot } from 'react-dom/client';
import '../shared/tokens.css';
import '../shared/look/layout.css';
import '../shared/look/rundown.css';
import '../shared/look/outputs.css';
import './look/form.css';
import './look/dock.css';
import '../shared/look/deck.css';
import '../shared/look/sheets.css';
import './look/narrow.css';
import { App } from './App.tsx';
import { reportFailures } from './state/failures.ts';
import { goLive } from './state/live.ts';

reportFailures();
goLive();
createRoot(document.getElementById('desk')!).render(<App />);

// Makes the page installable; it works the same without. Only secure addresses have service workers.
navigator.serviceWorker
  ?.register('/service-worker.js')
  .catch((error) => console.debug('[Controller] No service worker:', error));
