/*
 * Runs the assistant's routes in a real HTTP server against a scripted chat provider, and checks
 * who may ask, what happens when the caller leaves and how failures are told. The tests share one
 * user, one database and one provider, and their order counts: the second connects the provider
 * that the third still uses. A script lists the provider's answers to the coming requests, one
 * entry for each.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import type { ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { after, test } from 'node:test';
import { setTimeout } from 'node:timers/promises';
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import express, { type RequestHandler } from 'express';
import { saying, startChatProvider } from '../../../tests/support/devices/chatProvider.ts';
import { ownHome } from '../../../tests/support/ownHome.ts';
import { emptyDocument } from '../../shared/designer/newLayer.ts';
import type { AuthMiddleware } from '../middleware/AuthMiddleware.ts';

// Has to run before the modules below are loaded. Static imports would be evaluated ahead of this
// call, hence the awaited ones.
ownHome();
const { openDatabase } = await import('../database/openDatabase.ts');
const { UserRepository } = await import('../repositories/UserRepository.ts');
const { register } = await import('./assistant.ts');

const database = openDatabase();
const user = new UserRepository(database).create({ email: 'operator@example.com', name: 'Operator' });
const provider = await startChatProvider();
const signIn: RequestHandler = (request, _response, next) => {
  Object.assign(request, { user });
  next();
};
const app = express().set('trust proxy', 'loopback').use(express.json());
// The routes use only requireAuth of this object; here it lets everyone in as the user made above.
register(app, { requireAuth: () => signIn } as unknown as AuthMiddleware, database.getDb());
const server = app.listen(0, '127.0.0.1');
await once(server, 'listening');
const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
after(() => {
  server.close();
  provider.close();
  database.close();
});

const ask = (path: string, body?: object, more: { headers?: Record<string, string>; signal?: AbortSignal } = {}) =>
  fetch(`${url}/api/ograf-ai/${path}`, {
    ...more,
    method: body ? 'POST' : 'GET',
    headers: { 'Content-Type': 'application/json', ...more.headers },
    ...(body && { body: JSON.stringify(body) }),
  });
/** As happens at any time in a long wait. */
async function forgetUnused(): Promise<void> {
  // Node hides gc by default. The flag counts for contexts made after it, so the function is taken
  // from a new one.
  setFlagsFromString('--expose-gc');
  const collect = runInNewContext('gc') as () => void;
  for (let turn = 0; turn < 20; turn++) {
    await setTimeout(10);
    collect();
  }
}
const REQUEST = { prompt: 'A lower third', document: emptyDocument(), selection: [] };

test('only this computer may ask, also when a proxy stands on it', async () => {
  const cases: [headers: Record<string, string>, status: number][] = [
    [{}, 200],
    [{ Origin: url }, 200],
    [{ Origin: 'https://example.com' }, 403],
    [{ 'X-Forwarded-For': '10.1.2.3' }, 403],
  ];
  for (const [headers, status] of cases) {
    assert.equal((await ask('provider', undefined, { headers })).status, status, JSON.stringify(headers));
  }
});

test('whoever goes away ends what was done for him, and can ask again at once', async () => {
  const connected = await ask('connect', { endpoint: provider.url });
  assert.deepEqual([connected.status, connected.headers.get('Cache-Control')], [200, 'no-store']);
  // The caller leaves once while the provider is silent and once after it has begun its answer,
  // since these are two different waits.
  for (const isBegun of [false, true]) {
    const caller = new AbortController();
    // Listened for before asking, or the event could pass unheard.
    const asked = once(provider.events, 'request');
    let left: Promise<unknown> | undefined;
    provider.script = [
      (_request, response: ServerResponse) => {
        left = once(response, 'close');
        if (isBegun) response.write('{');
        // Never settles, so only the caller's leaving can end the request.
        return new Promise(() => {});
      },
    ];
    const first = ask('generate', REQUEST, { signal: caller.signal });
    await asked;
    // If nothing held the link between the caller's signal and the running request, the collector
    // could take it here, and left would never resolve.
    if (isBegun) await forgetUnused();
    caller.abort();
    await assert.rejects(first);
    await left;
    provider.script = [saying('Which colour?')];
    const again = await ask('generate', REQUEST);
    assert.deepEqual(await again.json(), { summary: 'Which colour?', operations: [] });
  }
});

test('a failure is told with what helps', async () => {
  const elsewhere = { status: 307, headers: { Location: `${provider.url}/elsewhere` } };
  provider.script = [
    () => ({ says: 'No JSON' }),
    () => elsewhere,
    () => ({ status: 429, headers: { 'Retry-After': '30' } }),
  ];
  // Unreadable text and a redirect end in the same general words; the 429 is left for the request
  // after the loop.
  for (const _fault of ['unreadable', 'sent on']) {
    const answer = await ask('generate', REQUEST);
    const error = 'Invalid AI response or provider connection failed.';
    assert.deepEqual([answer.status, await answer.json()], [400, { error }]);
  }
  const busy = await ask('generate', REQUEST);
  const { code, action, retryAfter } = (await busy.json()) as Record<string, unknown>;
  // The header's text '30' is told as a number.
  assert.deepEqual([busy.status, code, action, retryAfter], [429, 'rate_limited', 'retry', 30]);
  const wrong = await ask('provider', { endpoint: provider.url, password: 'a' });
  assert.deepEqual([wrong.status, await wrong.json()], [400, { error: 'Invalid provider configuration.' }]);
});
