/*
 * Walks a browser through the Microsoft routes on a real local server: it leaves, comes back, and
 * is led to the admin page with an outcome. The OAuth object is the real one, while the step that
 * would reach Microsoft is replaced. The session cookie from the first departure is sent on all
 * later requests, since the pending connection is kept in that session.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import type { AddressInfo } from 'node:net';
import { test } from 'node:test';
import express from 'express';
import session from 'express-session';
import type { UserRecord } from '../../repositories/UserRepository.ts';
import type { MailService } from '../../services/mail/MailService.ts';
import { MicrosoftMailOAuth } from '../../services/mail/microsoft/MicrosoftMailOAuth.ts';
import { microsoftRoutes } from './microsoft.ts';

const oauth = new MicrosoftMailOAuth({
  MICROSOFT_MAIL_CLIENT_ID: 'torva',
  MICROSOFT_MAIL_CLIENT_SECRET: 'secret',
  PUBLIC_BASE_URL: 'https://torva.test',
});
const mail = {
  microsoft: oauth,
  beginMicrosoft: (email: string, adminId: number) => oauth.begin(email, adminId),
  // Without a code it throws an error whose message must not reach the log; the last assertion
  // looks for the error's name instead.
  async connectMicrosoft(_pending: unknown, { code }: { code?: string }) {
    if (!code) throw new TypeError('a secret of Microsoft');
  },
};

test('a browser comes back from Microsoft once, and is led to what came of it', async (t) => {
  const warned = t.mock.method(console, 'warn', () => {});
  const app = express();
  app.use(express.urlencoded(), session({ secret: 'x', resave: false, saveUninitialized: false }));
  // Takes the place of signing in, because the routes read `request.user.id`.
  app.use((request, _response, next) => {
    request.user = { id: 1 } as UserRecord;
    next();
  });
  const { connect, callback } = microsoftRoutes(() => mail as unknown as MailService);
  app.post('/connect', connect).get('/callback', callback);
  const server = app.listen(0, '127.0.0.1');
  t.after(() => server.close());
  await once(server, 'listening');
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;

  const leave = (headers: Record<string, string>) =>
    fetch(`${url}/connect`, {
      method: 'POST',
      redirect: 'manual',
      headers,
      body: new URLSearchParams({ email: 'desk@outlook.example' }),
    });
  // A missing Origin is refused like a foreign one, and neither leaves a session behind, hence no
  // cookie.
  for (const foreign of [{}, { Origin: 'https://other.test' }]) {
    const refused = await leave(foreign as Record<string, string>);
    assert.deepEqual([refused.status, refused.headers.get('set-cookie')], [403, null]);
  }
  const left = await leave({ Origin: 'https://torva.test' });
  assert.equal(left.status, 303);
  const state = new URL(left.headers.get('location')!).searchParams.get('state')!;
  const Cookie = left.headers.getSetCookie()[0]!.split(';')[0]!;

  const comeBack = async (query: Record<string, string>) => {
    const answer = await fetch(`${url}/callback?${new URLSearchParams(query)}`, {
      redirect: 'manual',
      headers: { Cookie },
    });
    return answer.headers.get('location');
  };
  // The order matters: the forged state leaves the pending connection in place, so the right one
  // still connects. That uses it up, and the same address is invalid the second time.
  assert.equal(await comeBack({ state: 'forged', code: 'a' }), '/admin?outlook=invalid#senders');
  assert.equal(await comeBack({ state, code: 'a' }), '/admin?outlook=connected#senders');
  assert.equal(await comeBack({ state, code: 'a' }), '/admin?outlook=invalid#senders');

  // Microsoft reports these with `error` and no code, so connecting throws both times. Just
  // `access_denied` counts as cancelled. Each round needs a new departure, as the one before has
  // used up its state.
  for (const [error, outcome] of Object.entries({ access_denied: 'cancelled', server_error: 'failed' })) {
    const again = await leave({ Origin: 'https://torva.test', Cookie });
    const next = new URL(again.headers.get('location')!).searchParams.get('state')!;
    assert.equal(await comeBack({ state: next, error }), `/admin?outlook=${outcome}#senders`);
  }
  // Both failures log the same line, which the set folds into one.
  const lines = warned.mock.calls.map(({ arguments: [line] }) => line);
  assert.deepEqual([...new Set(lines)], ['[Mail] Microsoft mail connection did not complete: TypeError']);
});
