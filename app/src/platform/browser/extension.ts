import { mkdir, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import type { Browser } from './Browser.ts';
import type { DevToolsSession } from './DevTools.ts';

const START_MS = 15_000;
const ANSWER_MS = 3000;
const MOST_TRIES = 3;

/** Some things only an extension may do. This is an empty one: its session runs what it is given. */
export async function openExtension(browser: Browser, permissions: string[]): Promise<DevToolsSession> {
  const folder = path.join(browser.profile, 'Control');
  const manifest = {
    manifest_version: 3,
    name: 'Control',
    version: '1',
    permissions,
    background: { service_worker: 'control.js' },
  };
  await mkdir(folder, { recursive: true });
  await writeFile(path.join(folder, 'manifest.json'), JSON.stringify(manifest));
  await writeFile(path.join(folder, 'control.js'), '');

  for (let tries = 1; ; tries += 1) {
    const session = await load(browser, folder);
    if (session && (await mayWork(session))) return session;
    if (tries === MOST_TRIES) throw new Error('The extension of the browser does not answer');
  }
}

/** On a busy computer the worker may never start. Then the browser forgets the extension, to begin anew. */
async function load(browser: Browser, folder: string): Promise<DevToolsSession | null> {
  const started = new Promise<string>((resolve) => {
    browser.session.on('Target.targetCreated', ({ targetInfo: { targetId, type, url } }) => {
      if (type === 'service_worker' && url.startsWith('chrome-extension:')) resolve(targetId);
    });
  });
  const { id } = await browser.session.send('Extensions.loadUnpacked', { path: folder });
  const worker = await Promise.race([started, pause(START_MS, null, { ref: false })]);
  if (worker) return (await browser.attach(worker)).session;
  await browser.session.send('Extensions.uninstall', { id });
  return null;
}

/** On a busy computer the worker is there a moment before its rights, or has ended again, which nobody tells. */
async function mayWork(session: DevToolsSession): Promise<boolean> {
  const expression = 'chrome.windows.getAll().then(() => true)';
  for (;;) {
    const asked = session.send('Runtime.evaluate', { expression, awaitPromise: true });
    const answer = await Promise.race([asked, pause(ANSWER_MS, null, { ref: false })]);
    if (!answer) return false;
    if (answer.result.value === true) return true;
    await pause(20);
  }
}
