/*
 * Plays the operator's part on the controller's live input tab, with a desktop that exists only
 * inside the page. The injected script answers the calls of the controller and keeps the listeners
 * it registers, so that the test can feed it pictures by switching film on and off. One page goes
 * through the whole course, and each step needs the state that the one before it left.
 */
import { after, test } from 'node:test';
import { launchBrowser } from '../support/launchBrowser.ts';
import { startDesk } from '../support/startDesk.ts';

const [{ server }, browser] = await Promise.all([startDesk(), launchBrowser()]);
after(async () => {
  await browser.close();
  await server.stop();
});

/** Runs in the controller before its own scripts: a desktop that sees two cameras; pictures come while they `film`. */
const CAMERAS = `{
  const sources = [{ name: 'VAN (Quay)', urlAddress: '10.20.0.44:5961' }, { name: 'HALL (Wide)' }];
  const receiver = { state: 'idle', source: null, droppedFrames: 2, targetBufferMs: 100 };
  const tell = (change) => onNdiStatus({ available: true, outputs: {}, receiver: { ...receiver, ...change } });
  const answers = {
    getNdiStatus: () => ({ available: true, outputs: {}, receiver }),
    listNdiSources: () => sources,
    refreshNdiSources: () => sources.slice(0, 1),
    startNdiLiveInput: (source) => tell({ state: 'active', source }),
    stopNdiLiveInput: () => tell({}),
  };
  window.torvaDesktop = new Proxy({}, { get: (_, name) => name.startsWith('on')
    ? (hear) => { window[name] = hear; return () => {}; }
    : async (told) => answers[name]?.(told) ?? {} });
  window.film = false;
  const picture = { xres: 2, yres: 1, data: new Uint8ClampedArray([9, 8, 7, 255, 6, 5, 4, 255]) };
  setInterval(() => film && onNdiFrame(picture), 50);
}`;

test('an operator looks for cameras, watches one, is told when its picture stops, and leaves it', async () => {
  const page = await browser.newPage({ viewport: { width: 1366, height: 768 } });
  await page.addInitScript(CAMERAS);
  await page.goto(`${server.url}/controller`);
  await page.getByRole('tab', { name: 'Live input' }).click();
  const panel = page.getByRole('tabpanel').filter({ visible: true });
  await panel.getByText('2 sources in this network').waitFor();
  await panel.getByRole('button', { name: 'Look again' }).click();
  // Looking again answers with the first source alone, so the count must fall from two to one.
  await panel.getByText('1 source in this network').waitFor();

  // The button shows the address without its port, 5961.
  await panel.getByRole('button', { name: 'VAN (Quay) 10.20.0.44' }).click();
  await panel.locator('canvas').waitFor();
  await page.evaluate('film = true');
  await panel.getByText('Buffer 100 ms').waitFor();
  // The picture is two pixels wide. This reads the second, whose bytes are 6, 5, 4, 255, so
  // swapped channels or a repeated first pixel would not match.
  const pixel = `document.querySelector('.watch canvas').getContext('2d').getImageData(1, 0, 1, 1).data.join()`;
  await page.waitForFunction(`${pixel} === '6,5,4,255'`);
  // Only the pictures stop here; the receiver's state stays active, so the controller has to
  // notice by the missing frames.
  await page.evaluate('film = false');
  await panel.getByText(/No picture for \d+ s\. Trying again\./).waitFor();
  await page.evaluate('film = true');
  await panel.getByText('2 dropped').waitFor();

  await panel.getByRole('button', { name: 'Stop' }).click();
  await panel.getByText('Choose a source').waitFor();
  await page.close();
});
