import { once } from 'node:events';
import { createServer } from 'node:net';
import { openParentChannel } from '../../ndi/helperChannel.ts';
import { codeOf } from '../../utils/errors.ts';
import type { OwnServiceMessage } from './messages.ts';
import { keepPort, settings } from './settings.ts';

// The hosted service on this computer: the same server with data and secrets of its own, reached from here only.

const USUAL_PORT = 9443;
const PORTS_TRIED = 20;

const FAILED = 'TORVA_SERVICE_FAILED';
const parent = openParentChannel<{ type: 'stop' }, OwnServiceMessage>({ uncaught: FAILED, rejection: FAILED }, () =>
  parent.exitSoon(0),
);

const port = await openDoor();
const host = `localhost:${port}`;
const domains = { APP_DOMAIN: host, WEBSITE_DOMAIN: host, RENDER_DOMAIN: host };
Object.assign(process.env, domains, { PUBLIC_BASE_URL: `http://${host}` });
// The server reads its settings as it loads. Who comes meanwhile waits.
const service = import('./service.ts').then(({ openService }) => openService());
const { operator } = await service;
parent.post({ type: 'ready', port, certificate: settings.certificate, ...operator });

async function openDoor(): Promise<number> {
  const door = createServer((connection) => void service.then(({ letIn }) => letIn(connection)));
  const first = settings.port ?? USUAL_PORT;
  for (let port = first; ; port += 1) {
    try {
      await once(door.listen(port, '127.0.0.1'), 'listening');
      keepPort(port);
      return port;
    } catch (error) {
      if (codeOf(error) !== 'EADDRINUSE' || port === first + PORTS_TRIED) throw error;
    }
  }
}
