/*
 * Registers the shell channels on a platform of plain objects and calls them as a window would.
 * The handlers land in a map, from which ask takes one and calls it with a sender, the controller
 * unless told otherwise. What they do to the platform is recorded in shared arrays. The handlers'
 * own state lasts from test to test too, so the first one relies on nothing having been published
 * before it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { DesktopPlatform, DesktopWindow, Sender } from '../platform/DesktopPlatform.ts';
import { createGuards } from './guards.ts';
import { registerShellChannels } from './shellChannels.ts';

const sent: [DesktopWindow, string][] = [];
const openedFolders: string[] = [];
const makeWindow = () => {
  // Records who was told and on which channel, but not the state that was sent.
  const window = { destroyed: false, send: (channel: string) => void sent.push([window, channel]) } as DesktopWindow;
  return window;
};
const controller = makeWindow();
const terminal = makeWindow();
const answers = new Map<string, Parameters<DesktopPlatform['handle']>[1]>();
const starts: (string | undefined)[] = [];

registerShellChannels({
  platform: {
    handle: (channel: string, answer: never) => void answers.set(channel, answer),
    windows: () => [controller, terminal],
    openFolder: async (path: string) => void openedFolders.push(path),
    chooseFolder: async ({ start }: { start?: string }) => {
      starts.push(start);
      // The detour is there to be removed: the answer has to come back as /media/music.
      return '/media/clips/../music';
    },
  } as unknown as DesktopPlatform,
  guards: createGuards({ port: () => 9156, controllerWindow: () => controller }),
  version: '1.2.3',
  port: () => 9156,
  controllerWindow: () => controller,
});

/**
 * Being async, it turns a handler's direct throw into a rejection, as assert.rejects needs.
 */
const ask = async (channel: string, value?: unknown, window = controller) =>
  answers.get(channel)!({ window, url: 'http://127.0.0.1:9156/controller' } as Sender, value);

test('only the controller publishes, whatever it sends is put right, and every window hears of it', async () => {
  const before = await ask('switcher:get-connection-state', undefined, terminal);
  assert.deepEqual(before, { status: 'loading', connections: [], updatedAt: 0 });

  const refused = await ask('switcher:publish-connection-state', { status: 'error' }, terminal);
  assert.deepEqual(refused, { success: false, error: 'Only the main controller can publish switcher state.' });
  assert.deepEqual(sent, []);

  // Of these 152 entries the null and the text are dropped first, then ids 0 to 99 are kept, which
  // is slice(2, 102). The unknown status and the numeric error are replaced too.
  const connections = [null, 'text', ...Array.from({ length: 150 }, (_, id) => ({ id }))];
  const asked = Date.now();
  await ask('switcher:publish-connection-state', { status: 'offline', connections, error: 42 });
  const { updatedAt, ...state } = (await ask('switcher:get-connection-state')) as Record<string, unknown>;
  assert.deepEqual(state, { status: 'ready', connections: connections.slice(2, 102), error: '' });
  assert.ok(Number(updatedAt) >= asked);
  // splice empties the record as it is compared.
  assert.deepEqual(sent.splice(0), [
    [controller, 'switcher:connection-state'],
    [terminal, 'switcher:connection-state'],
  ]);
});

test('hardware actions run for real only after a plain yes from the controller', async () => {
  // Reads the mode back through the other channel, so that a refused or ignored wish shows as an
  // unchanged mode.
  const modeAfter = async (wanted: unknown, from = controller) => {
    await ask('hardware-actions:set-mode', wanted, from);
    return ((await ask('hardware-actions:get-mode')) as { mode: string }).mode;
  };
  assert.equal(await modeAfter(true, terminal), 'rehearsal');
  assert.equal(await modeAfter('true'), 'rehearsal');
  assert.equal(await modeAfter(true), 'live');
});

test('folders are absolute, and only folders are opened', async () => {
  assert.deepEqual(await ask('export-render:select-folder', 'exports'), { cancelled: false, path: '/media/music' });
  await ask('export-render:select-folder', '/media/../exports');
  // The relative 'exports' gives the dialog no start at all, while the absolute path arrives
  // normalized.
  assert.deepEqual(starts, [undefined, '/exports']);
  // Blank, relative, and an absolute path that exists but is a file: each fails at a different
  // condition.
  for (const path of ['  ', 'exports', import.meta.filename]) {
    await assert.rejects(ask('export-render:open-folder', path), { message: 'A valid export folder is required.' });
  }
  await ask('export-render:open-folder', import.meta.dirname);
  // A single entry also proves that none of the refused paths reached the platform.
  assert.deepEqual(openedFolders, [import.meta.dirname]);
});
