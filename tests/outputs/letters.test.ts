/*
 * Films an output page on a slow line while names in several scripts are played one after another,
 * and checks that no painted picture shows anything but the finished ones. The browser is started
 * with a font configuration that hides the computer's own fonts for those scripts, so the letters
 * must come from the server. openOutput prepares the page, film collects what it paints, and the
 * test takes a screenshot of each settled name to compare with. Server, account and browser are
 * shared by both kinds of graphic.
 */
import assert from 'node:assert/strict';
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import type { Browser, CDPSession, Page } from 'playwright-core';
import sharp from 'sharp';
import { GUEST } from '../graphics/designed.ts';
import { foreignFonts } from '../graphics/foreignFonts.ts';
import { postJson, registerAccount, type TestAccount } from '../support/accounts.ts';
import { hearsHub } from '../support/hearsHub.ts';
import { launchBrowser } from '../support/launchBrowser.ts';
import { startTestServer, type TestServer } from '../support/startTestServer.ts';

let server: TestServer;
let account: TestAccount;
let browser: Browser;
before(async () => {
  server = await startTestServer();
  account = await registerAccount(server.url, 'ann@example.com');
  // The server has to be there first, as the font configuration is written into its folder.
  browser = await launchWithFewFonts();
});
after(async () => {
  await browser?.close();
  await server?.stop();
});

/** A browser that finds no fonts on its computer for what the names are written in. */
async function launchWithFewFonts(): Promise<Browser> {
  const fonts = join(server.folder, 'fonts.conf');
  const rejected = ['th', 'hi', 'ko', 'ja'].map(
    (language) => `<pattern><patelt name="lang"><string>${language}</string></patelt></pattern>`,
  );
  await writeFile(
    fonts,
    `<fontconfig><include ignore_missing="yes">/etc/fonts/fonts.conf</include>
    <selectfont><rejectfont>${rejected.join('')}</rejectfont></selectfont></fontconfig>`,
  );
  // This is set before the launch because the browser takes over the environment it is started
  // with.
  process.env.FONTCONFIG_FILE = fonts; // a test file is a process of its own
  return launchBrowser();
}

/** Whatever moves has arrived in the next picture, and graphics wait as long as a busy computer needs. */
async function openOutput(): Promise<{ page: Page; devtools: CDPSession }> {
  const page = await browser.newPage({ viewport: { width: 1920, height: 1080 } });
  // Waits of a second or more are stretched to the longest that a timer takes, about 24 days, so
  // no time limit ends on a slow machine; shorter ones stay. The style goes into each shadow root
  // because rules of the document don't reach inside.
  await page.addInitScript(`{
    const begin = setTimeout;
    window.setTimeout = (end, ms, ...given) => begin(end, ms >= 1000 ? 2 ** 31 - 1 : ms, ...given);
    const { attachShadow } = Element.prototype, still = new CSSStyleSheet();
    still.replaceSync('* { transition: none !important }');
    Element.prototype.attachShadow = function (options) {
      const root = attachShadow.call(this, options);
      root.adoptedStyleSheets = [still];
      return root;
    };
  }`);
  const devtools = await page.context().newCDPSession(page);
  await devtools.send('Animation.enable');
  // At this rate a move of 400 ms is over in 0.04 ms.
  await devtools.send('Animation.setPlaybackRate', { playbackRate: 10_000 });
  const connected = hearsHub(page);
  await page.goto(`${server.url}/1/${account.render_token}`);
  await page.waitForFunction('window.__torvaReady');
  await connected;
  // The line is slowed down only when the page stands, so its own loading isn't held up. Four
  // million bits are 500 000 bytes a second: a font of 100 kB needs about 0.2 s, long enough for
  // wrong letters to be painted.
  await devtools.send('Network.enable');
  const speed = 4_000_000 / 8;
  const line = { offline: false, latency: 20, downloadThroughput: speed, uploadThroughput: speed };
  await devtools.send('Network.emulateNetworkConditions', line);
  return { page, devtools };
}

/**
 * Brings screenshots and filmed pictures to the same size and to grey values, so that isSame can
 * compare them place by place. Two are the same if fewer than 100 values differ by more than 96.
 */
const small = (png: Buffer) => sharp(png).resize(960).greyscale().raw().toBuffer();
/** The same letters may stand half a point higher while a graphic comes in. */
const isSame = (one: Buffer, other: Buffer) => one.filter((value, i) => Math.abs(value - other[i]!) > 96).length < 100;

/** Every picture that the page paints, until it is told to stop. */
async function film(devtools: CDPSession): Promise<() => Promise<Buffer[]>> {
  const pictures: { painted: number; picture: Promise<Buffer> }[] = [];
  devtools.on('Page.screencastFrame', ({ data, sessionId, metadata }) => {
    pictures.push({ painted: metadata.timestamp!, picture: small(Buffer.from(data, 'base64')) });
    // The browser holds back further pictures until earlier ones are acknowledged.
    void devtools.send('Page.screencastFrameAck', { sessionId });
  });
  await devtools.send('Page.startScreencast', { format: 'png' });
  return async () => {
    await devtools.send('Page.stopScreencast');
    // They may come in another order.
    return Promise.all(pictures.sort((one, other) => one.painted - other.painted).map(({ picture }) => picture));
  };
}

const NAMES = ['ศิริพร', '김민준', 'अनन्या', 'กิตติ', '佐藤美咲'];
const MADE = {
  'a drawn graphic': ['designer', { name: 'Drawn', document: GUEST }],
  'a graphic of the short form': ['graphics', { name: 'Form', fields: 'name' }],
} as const;

for (const [what, [kind, graphic]] of Object.entries(MADE)) {
  test(`${what} is never seen with boxes for letters, on a slow line either`, async () => {
    const made = await postJson(`${server.url}/api/v1/ograf/${kind}`, graphic, account.headers);
    const { descriptor } = (await made.json()) as { descriptor: { manifestUrl: string } };
    // Turns the address of the manifest into the template's name: '/a/manifest.ograf.json' becomes
    // 'a/wrapper.html', without the slash in front.
    const template = descriptor.manifestUrl.slice(1).replace('manifest.ograf.json', 'wrapper.html');
    const command = { itemId: '1', template, animation: 'animate-in' };
    const { page, devtools } = await openOutput();
    // The first known picture is the empty output, so the names have the indexes 1 to 5.
    const seen = [await small(await page.screenshot())];
    const stop = await film(devtools);
    for (const name of NAMES) {
      await postJson(`${server.url}/api/update`, { ...command, name }, account.headers);
      const shown = page.frameLocator('#graphics iframe:not(.waiting)').locator('body');
      await shown.getByText(name).first().waitFor();
      // The text can be there before its font is, so the fonts are awaited and checked before the
      // screenshot becomes a known picture.
      await shown.evaluate('document.fonts.ready');
      const onAir = `document.querySelector('#graphics iframe:not(.waiting)').contentWindow.ografComponent`;
      assert.deepEqual(await foreignFonts(page, onAir), [], name);
      seen.push(await small(await page.screenshot()));
    }
    // A picture that matches none of the known ones, such as one with boxes for letters, gives -1
    // and fails the next check. A run like 0, 0, 1, 2, 2, 3, 4, 5 passes.
    const pictures = (await stop()).map((picture) => seen.findIndex((known) => isSame(known, picture)));
    // Each stays until the next one is there, and none comes back.
    assert.deepEqual([...new Set(pictures)], [...seen.keys()], `${pictures}`);
    // A name that came back, as in 1, 2, 1, is found only here, as the Set above drops repeats.
    // toSorted compares as text, which is right while the indexes have one digit.
    assert.deepEqual(pictures, pictures.toSorted());
    await postJson(`${server.url}/api/clear-all`, {}, account.headers);
    await page.close();
  });
}
