/*
 * Fills a folder with films of chosen age, size and owner, lets the recorder tidy it and compares
 * what is left. The list named stay holds what must survive, and the two films made after it must
 * go.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readdirSync, rmSync, truncateSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { keptFilmName } from './keptFilms.ts';
import { RecorderService } from './RecorderService.ts';

test('on the hosted service a film goes for newer ones of its account, or after a month', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'films-'));
  t.after(() => rmSync(folder, { recursive: true }));
  const film = (days: number, gigabytes: number, name = `${keptFilmName(41)}.mov`) => {
    const path = join(folder, name);
    writeFileSync(path, '');
    truncateSync(path, gigabytes * 1024 ** 3); // takes no room
    utimesSync(path, new Date(), Date.now() / 1000 - days * 24 * 60 * 60);
    return name;
  };
  // Account 41 has 8 GB in its two newest films, so the third, with 4 more, passes the 10 GB.
  // Account 4 keeps its only film despite 12 GB, and its number must not be mixed up with 41. The
  // name without a second dash counts as an owner of its own, and the hidden one is skipped
  // whatever its age.
  const stay = [
    film(0.1, 4),
    film(1, 4),
    film(2, 12, `${keptFilmName(4)}.mov`),
    film(29, 4, `${keptFilmName(7)}.mp4`),
    film(29, 20, `torva-${'4'.repeat(48)}.mov`),
    film(31, 1, '.torva-film-0123456789abcdef.mov'),
  ];
  film(3, 4);
  film(31, 1, `${keptFilmName(8)}.mov`);
  const recorder = new RecorderService({ paths: { exports: folder } }, () => 0);
  await assert.rejects(recorder.record({ account: 41, template: '' }), /template is required/);
  assert.deepEqual(readdirSync(folder).sort(), stay.sort());
});
