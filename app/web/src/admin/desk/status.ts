import { part } from './page.ts';

/** The masthead tells how the mail is doing. */
export function setSystemStatus(label: string, mode: 'idle' | 'ready' | 'busy' | 'error' = 'idle'): void {
  const status = part('mailSystemStatus');
  status.textContent = label;
  status.dataset.mode = mode;
}
