/*
 * Checks two promises of the browsers by launching real ones: which of them follow a contrast
 * theme, and that an unused one clears its temporary folder.
 */
import assert from 'node:assert/strict';
import { readdir } from 'node:fs/promises';
import { test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { memoryFolder } from '../../utils/files/memoryFolder.ts';
import { WebBrowser } from '../guest/WebBrowser.ts';
import { PainterBrowser } from '../painter/PainterBrowser.ts';
import { type Attached, Browser } from './Browser.ts';

/** Whether a page takes the colours of a contrast theme. */
async function isForced({ session }: Attached): Promise<boolean> {
  // The theme is emulated, so the result doesn't depend on the settings of the computer running
  // the test.
  await session.send('Emulation.setEmulatedMedia', { features: [{ name: 'forced-colors', value: 'active' }] });
  const expression = `matchMedia('(forced-colors: active)').matches`;
  return (await session.send('Runtime.evaluate', { expression })).result.value;
}

test('the operator’s contrast theme colours his windows, and nothing that viewers see', async (t) => {
  // The process id keeps the temporary files of parallel runs apart.
  const name = `colours-${process.pid}`;
  const size = { width: 640, height: 360 };
  const painter = new PainterBrowser(name, () => {});
  t.after(() => painter.close());
  const guests = new WebBrowser(name, () => true);
  t.after(() => guests.close());
  // Launched without `isForViewers`, so `ForcedColors` stays off its list of disabled features and
  // the last check expects true.
  const windows = await Browser.launch({ desktop: name, headless: true });
  t.after(() => windows.close());

  assert.equal(await isForced(await painter.openPage(size.width, size.height)), false);
  assert.equal(await isForced(await guests.open(size)), false);
  assert.equal(await isForced(await windows.openPage({ url: 'about:blank', newWindow: true, ...size })), true);
});

test('a browser that is made ready and never needed leaves nothing behind', async () => {
  const name = `unneeded-${process.pid}`;
  const hasFolder = async () => (await readdir(memoryFolder())).some((entry) => entry.startsWith(`torva-${name}.`));
  const guests = new WebBrowser(name, () => true);
  // Constructing the guest browser is enough to make its folder appear; no page is ever opened.
  while (!(await hasFolder())) await pause(10);
  guests.close();
  // There is no assertion: a folder that stays behind shows as a loop that doesn't end.
  while (await hasFolder()) await pause(10);
});
