/*
 * Loads the settings from a folder whose file breaks off in the middle of a key, and expects a
 * fresh certificate, with the broken file kept beside the new one.
 */
import assert from 'node:assert/strict';
import { mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { mock, test } from 'node:test';
import { ownHome } from '../../../../tests/support/ownHome.ts';

test('the service of this computer begins anew when a power cut has left half of its settings', async () => {
  const folder = join(ownHome(), 'hosted');
  mkdirSync(folder);
  writeFileSync(join(folder, 'service.json'), '{ "port": 9443, "jwtSe');
  // Has to be set before the import below, as settings.ts reads it while loading.
  process.env.TORVA_HOSTED_DATA = folder;
  mock.method(console, 'error', () => {});
  const { settings } = await import('./settings.ts');
  assert.match(settings.certificate, /BEGIN CERTIFICATE/);
  assert.match(readdirSync(folder).join(), /^service\.json,service\.json\.broken-/);
});
