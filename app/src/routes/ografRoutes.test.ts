/*
 * Tests the OGraf authoring routes over real HTTP, on an Express app with small stubs for its
 * services. The stubs answer from what they are sent, so a response shows what the route passed
 * on. Cache reloads and announcements are noted in one shared list, which lets a test check their
 * order as well.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import type { AddressInfo } from 'node:net';
import { after, before, test } from 'node:test';
import express from 'express';
import { refusal } from '../utils/errors.ts';
import type { ServerContext } from './context.ts';
import { registerOgraf } from './ografRoutes.ts';

/**
 * Not emptied between tests, and the first test compares the whole list, so a successful write in
 * a test before it would make it fail.
 */
const told: unknown[] = [];
const services: Record<string, unknown> = {
  templateScopes: {
    resolveTemplateScope: async () => ({ userId: 7, teamId: 1, scopeId: 'team_1' }),
  },
  teamService: { getActiveTeam: () => ({ id: 1 }) },
  templateService: { reloadCache: async () => told.push('reloaded') },
  ografCreateService: {
    create: async (scopeId: string, form: { name?: string }) => {
      // Returns the scope as the descriptor's id, so the answer reveals which scope the route
      // handed over.
      if (form.name) return { slug: form.name, descriptor: { id: scopeId } };
      throw refusal('Template name is required.');
    },
    createDesigner: async (_scopeId: string, { slug }: { slug: string }) => {
      // Only the slug `free` succeeds, and as an update; any other is refused with 409.
      if (slug === 'free') return { slug, updated: true };
      throw refusal(`"${slug}" exists but was not created by OGRAPH Designer and cannot be overwritten.`, 409);
    },
  },
};
const app = express().use(express.json());
registerOgraf({
  app,
  auth: {
    requireAuth: () => (_request: unknown, _response: unknown, next: () => void) => next(),
    senderOf: () => ({ id: 7 }),
  },
  hub: { emitToUser: (_event: string, update: { action: string; templateName: string }) => told.push(update.action) },
  container: { resolve: (name: string) => services[name] },
} as unknown as ServerContext);
/**
 * Port 0 lets the system choose a free port, which `post` reads back from the server's address.
 */
const server = app.listen(0, '127.0.0.1');
before(() => once(server, 'listening'));
after(() => server.close());

async function post(path: string, body: unknown) {
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}${path}`;
  const headers = { 'Content-Type': 'application/json' };
  const response = await fetch(url, { method: 'POST', headers, body: JSON.stringify(body) });
  return [response.status, await response.json()];
}

test('a new graphic is written into the caller’s scope, and his pages hear of it', async () => {
  const created = await post('/api/ograf/create', { name: 'lower' });
  assert.deepEqual(created, [201, { status: 'ok', slug: 'lower', descriptor: { id: 'team_1' } }]);
  const updated = await post('/api/v1/ograf/designer', { slug: 'free' });
  assert.deepEqual(updated, [201, { status: 'ok', slug: 'free', updated: true }]);
  // Each write leaves a pair with the reload first. The created graphic has no `updated` field and
  // gives `create`; the designer's has `updated: true` and gives `update`.
  assert.deepEqual(told, ['reloaded', 'create', 'reloaded', 'update']);
});

test('what authoring refuses is the caller’s to mend', async () => {
  // The empty form has no name, so the stub throws a refusal without a status, and that arrives as
  // 400.
  assert.deepEqual(await post('/api/v1/ograf/graphics', {}), [
    400,
    { status: 'error', error: 'Template name is required.' },
  ]);
  assert.equal((await post('/api/ograf/designer', { slug: 'taken' }))[0], 409);
});
