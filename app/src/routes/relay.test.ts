import assert from 'node:assert/strict';
import { type EventEmitter, once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { request } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';

// The data folder is decided when the settings load: they come after this.
const home = mkdtempSync(join(tmpdir(), 'torva-home-'));
Object.assign(process.env, { TORVA_DESKTOP: 'true', HOME: home, APPDATA: home });
const { app, container, server, closeServer } = await import('../../server.ts');
const { writeDesktopSession } = await import('../desktop/desktopSession.ts');
await once(server.listen(0, '127.0.0.1'), 'listening');
after(async () => {
  await closeServer();
  rmSync(home, { recursive: true });
});

/** Unlike `fetch`, names any `Host`. */
function play(itemId: string, headers: Record<string, string>): Promise<unknown> {
  const { port } = server.address() as AddressInfo;
  return new Promise((done, fail) => {
    const json = { 'Content-Type': 'application/json', ...headers };
    const asked = request({ port, method: 'POST', path: '/api/update', headers: json }, (response) =>
      response.resume().on('end', done),
    );
    asked.on('error', fail).end(JSON.stringify({ itemId, ndiVideo: { action: 'play' } }));
  });
}

test('clips play from the engine of a desktop for its operator only', async () => {
  const auth = container.resolve('authService');
  const colleague = auth.users.create({ email: 'colleague@example.com' });
  const render_token = 'a'.repeat(32);
  const session = { user_id: 41, email: 'operator@example.com', name: 'Operator', remote_cookie: '', signed_in_at: '' };
  writeDesktopSession({ ...session, render_token });
  const played: unknown[] = [];
  (app as EventEmitter).on('torva:ndi-video-command', ({ itemId }) => played.push(itemId));

  const elsewhere = { Host: 'studio.example' };
  await play('of a stranger', elsewhere);
  await play('of another site', { Origin: 'https://example.com' });
  await play('of a colleague', { ...elsewhere, Authorization: `Bearer ${auth.generateToken(colleague)}` });
  await play('at the desktop', {});
  await play('with the token', { ...elsewhere, 'X-Render-Token': render_token });
  assert.deepEqual(played, ['at the desktop', 'with the token']);
});
