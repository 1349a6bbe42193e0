/*
 * Puts a shell script called secret-tool first on the PATH, so that the key store's Linux branch
 * runs it in place of the real program. The `secret` file carries one key from opening to opening,
 * and a `locked` file makes each call fail.
 */
import assert from 'node:assert/strict';
import { chmodSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { after, test } from 'node:test';
import { openKeyStore } from './keyStore.ts';

// Stands in for the program that speaks to the key ring: one secret in a file, and a ring that may be locked.
const folder = mkdtempSync(path.join(tmpdir(), 'torva-keys-'));
const PROGRAM = `#!/bin/sh
cd '${folder}'
[ -e locked ] && { echo 'Cannot unlock the key ring' >&2; exit 1; }
if [ "$1" = store ]; then cat > secret; else cat secret 2>/dev/null; fi`;
writeFileSync(path.join(folder, 'secret-tool'), PROGRAM);
chmodSync(path.join(folder, 'secret-tool'), 0o755);
const systemPath = process.env.PATH;
after(() => {
  process.env.PATH = systemPath;
  rmSync(folder, { recursive: true });
});

test('what was encrypted survives restarts and a locked key ring', { skip: process.platform !== 'linux' }, async () => {
  process.env.PATH = `${folder}:${systemPath}`;
  const sealed = (await openKeyStore(folder)).encrypt('live_123');
  assert.ok(!sealed.includes('live_123'));

  // The script now exits with 1, as a lookup without a result may, but also complains on stderr.
  // That makes the read a failure, so no new key is written over the old one.
  writeFileSync(path.join(folder, 'locked'), '');
  const locked = await openKeyStore(folder);
  assert.equal(locked.available(), false);
  assert.throws(() => locked.decrypt(sealed), /no key store/);
  rmSync(path.join(folder, 'locked'));

  const again = await openKeyStore(folder);
  assert.equal(again.decrypt(sealed), 'live_123');
  sealed[sealed.length - 1]! ^= 1;
  assert.throws(() => again.decrypt(sealed), 'a changed text is refused');
});
