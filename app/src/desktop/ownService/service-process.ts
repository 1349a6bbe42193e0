import './settings.ts';
import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { createServer } from 'node:tls';
import { container, server } from '../../../server.ts';
import { openParentChannel } from '../../ndi/helperChannel.ts';
import { signedInUser } from '../../services/AuthService.ts';
import { codeOf } from '../../utils/errors.ts';
import type { OwnServiceMessage, OwnServiceReady } from './messages.ts';
import { keepPort, settings } from './settings.ts';

// The hosted service on this computer: the same server with data and secrets of its own, reached over TLS only.

const PORTS_TRIED = 20;
const EMAIL = 'operator@torva.local';

const FAILED = 'TORVA_SERVICE_FAILED';
const parent = openParentChannel<{ type: 'stop' }, OwnServiceMessage>({ uncaught: FAILED, rejection: FAILED }, () =>
  parent.exitSoon(0),
);

const port = await openFront();
parent.post({ type: 'ready', port, certificate: settings.certificate, ...(await findOperator()) });

async function openFront(): Promise<number> {
  const front = createServer({ key: settings.key, cert: settings.certificate }, (connection) => {
    server.emit('connection', connection);
  });
  for (let port = settings.port; ; port += 1) {
    try {
      await once(front.listen(port, '127.0.0.1'), 'listening');
      keepPort(port);
      return port;
    } catch (error) {
      if (codeOf(error) !== 'EADDRINUSE' || port === settings.port + PORTS_TRIED) throw error;
    }
  }
}

/** Whoever came first; on a fresh machine somebody has to. */
async function findOperator(): Promise<Pick<OwnServiceReady, 'firstAccount' | 'operator'>> {
  const auth = container.resolve('authService');
  const first = auth.users.findAll().at(-1);
  const firstAccount = first ? undefined : { email: EMAIL, password: randomBytes(9).toString('base64url') };
  if (firstAccount) await auth.register(firstAccount.email, firstAccount.password, 'Operator');
  const user = first ? auth.users.findById(first.id)! : auth.users.findByEmail(EMAIL)!;
  return { firstAccount, operator: { user: signedInUser(user), sessionCookie: `token=${auth.generateToken(user)}` } };
}
