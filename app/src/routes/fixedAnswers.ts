/*
 * Answers three addresses with values fixed when the module loads, so none of the handlers reads
 * the request, a session or a service.
 */
import type { Express } from 'express';
import { version } from '../version.ts';

const STATE_FOR_OLD_CLIENTS = {
  f0: 'Name here',
  f1: 'Title Here',
  animation: 'none',
  hold_duration: '5s',
  placement: { left: 70, bottom: 70 },
  template: 'lower-third.html',
};

export function registerVersion(app: Express): void {
  app.get('/api/version', (_request, response) => {
    response.json({ version });
  });
  // Chrome's developer tools ask for this address by themselves; 204 answers without a body.
  app.get('/.well-known/appspecific/com.chrome.devtools.json', (_request, response) => {
    response.status(204).end();
  });
}

export function registerState(app: Express): void {
  app.get('/api/state', (_request, response) => {
    response.json(STATE_FOR_OLD_CLIENTS);
  });
}
