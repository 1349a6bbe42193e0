import { createRoot } from 'react-dom/client';
import '../shared/tokens.css';
import './look/layout.css';
import './look/rundown.css';
import './look/outputs.css';
import './look/form.css';
import './look/dock.css';
import './look/deck.css';
import './look/sheets.css';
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
