/*
 * Tests reading session presets at three levels: parsing the text of one preset, finding presets
 * through the real reader process in a temporary share, and recognising mounts in system listings.
 * The middle test builds its own folder tree and ends with a file that never finishes reading.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { open } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { parseTricasterSessionPreset } from './sessionPreset.ts';
import { discoverSessionPipStates } from './sessionPresets.ts';
import { mountedIn, mountedOnMac } from './shares.ts';

const shares = mkdtempSync(join(tmpdir(), 'torva-shares-'));
// Stands in for a mounted share: on Linux the folder is looked up as host, then share, below this
// path.
process.env.TORVA_TRICASTER_SHARES = shares;
after(() => rmSync(shares, { recursive: true }));

/**
 * `bar` is the fader; an overlay whose fader is at 0 isn't part of the picture. The fixed
 * `offset_y` of 0.2 is beyond 0.15, which is why the labels end in "bottom".
 */
const overlay = (slot: number, x: number, z: number, { bar = 1, scale = 0.5 } = {}) =>
  `<overlay z_order_position="${slot}" show_on_preview="true"><tbar position="${bar}"/>
  <position offset_x="${x}" offset_y="0.2" scale_x="${scale}" layer_priority="${z}" crop_left="0.1"/></overlay>`;
const preset = (...layers: string[]) =>
  `<memory MemPresetDisplayName="Talk &amp; more"><configmode> LiveSet </configmode>${layers.join('')}`;
/**
 * The third overlay has the lowest priority and so becomes the background. The fourth has the
 * highest but its fader is down, so it must not show up.
 */
const talk = preset(
  overlay(0, 0.5, 2),
  overlay(1, -0.5, 1),
  overlay(2, 0, 0, { scale: 1 }),
  overlay(3, 0, 5, { bar: 0 }),
);

test('a preset tells its inputs from left to right, and what is behind them', () => {
  const read = parseTricasterSessionPreset(talk)!;
  assert.deepEqual(read.inputRows, [
    { row: 'b', layer: 2, label: 'Left bottom' },
    { row: 'a', layer: 1, label: 'Right bottom' },
  ]);
  assert.deepEqual(
    [read.label, read.backgroundRow, read.backgroundLayer, read.channelState],
    ['Talk & more', 'c', 3, 'preview'],
  );
  // The signature rounds to three decimals, so 0.50000001 and 0.5 count as the same place.
  const again = parseTricasterSessionPreset(talk.replace('"0.5"', '"0.50000001"'))!;
  assert.equal(again.layoutSignature, read.layoutSignature);

  const key = (row: number, x: number) =>
    `<dsk${row}><dsk selected_source_name="x"/><positioning isPositioningEnabled="True" offsetX="${x}" zindex="${row}"/></dsk${row}>`;
  // One overlay alone is no composition, so the keys are read instead. They carry no layer number,
  // and a single input is just called "Input".
  const older = parseTricasterSessionPreset(preset(overlay(0, 0, 0), key(1, 0), key(2, 0)))!;
  assert.deepEqual(
    [older.backgroundRow, older.inputRows, older.backgroundLayer],
    ['a', [{ row: 'b', label: 'Input' }], undefined],
  );
  for (const none of [preset(overlay(0, 0, 0)), talk.replace('LiveSet', 'Other')]) {
    assert.equal(parseTricasterSessionPreset(none), null);
  }
});

test('saved compositions come from the share of the session, and one that hangs is left', async () => {
  const folder = join(shares, 'mixer/Sessions/Harbour/presets/v2');
  mkdirSync(folder, { recursive: true });
  // Two of these must be left out: `Preset3.xml` has no picture, and `Other.xml` has no number in
  // its name.
  for (const name of ['Preset10.xml', 'preset2.xml', 'Preset3.xml', 'Other.xml'])
    writeFileSync(join(folder, name), talk);
  for (const name of ['Preset10.png', 'Preset2.PNG', 'Other.png']) writeFileSync(join(folder, name), '');
  const connection = { id: 4, url: 'http://mixer' };
  const patience = new AbortController(); // a busy computer may need long to start the reader
  const states = await discoverSessionPipStates(connection, 'Harbour', patience.signal);
  assert.deepEqual(
    states.map(({ id, thumbnailPath }) => [id, thumbnailPath]),
    [
      ['v2:emem:2', 'D:\\Sessions\\Harbour\\presets\\v2\\Preset2.PNG'],
      ['v2:emem:10', 'D:\\Sessions\\Harbour\\presets\\v2\\Preset10.png'],
    ],
  );
  // `..` holds no slash, so it passes the first check and gets as far as the reader.
  assert.deepEqual(await discoverSessionPipStates(connection, '..'), []);
  assert.deepEqual(await discoverSessionPipStates({ id: 4, url: 'http://other' }, 'Harbour', patience.signal), []);

  // Reading a named pipe blocks until somebody writes to it, which imitates a share that hangs.
  // Number 1 makes it the first file to be read.
  execFileSync('mkfifo', [join(folder, 'Preset1.xml')]);
  const hanging = discoverSessionPipStates(connection, 'Harbour', patience.signal);
  // Opening the pipe for writing waits until the reader has opened it too, so the abort below
  // surely hits a read in progress.
  const reached = await open(join(folder, 'Preset1.xml'), 'w');
  patience.abort();
  await assert.rejects(hanging, { name: 'AbortError' });
  await reached.close();
});

test('a mounted share is found in what the system prints', () => {
  // `\040` is octal for 32, a blank. The host is in capitals here to show that case doesn't
  // matter.
  const mounts = `24 1 0:21 / /proc rw - proc proc rw
61 29 0:52 / /mnt/tri\\040caster rw,relatime shared:1 - cifs //MIXER/Sessions rw,vers=3.0`;
  assert.equal(mountedIn(mounts, 'mixer', 'Sessions'), '/mnt/tri caster');
  assert.equal(mountedIn(mounts, 'mixer', 'Media'), undefined);
  const listing =
    'map auto_home on /System/Volumes\n//guest@mixer/Media on /Volumes/Media (smbfs, nodev, mounted by me)';
  assert.equal(mountedOnMac(listing, 'mixer', 'Media'), '/Volumes/Media');
});
