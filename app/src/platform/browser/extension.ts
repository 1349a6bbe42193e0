import { mkdir, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import type { Browser } from './Browser.ts';
import type { DevToolsSession } from './DevTools.ts';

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

  const started = new Promise<string>((resolve) => {
    browser.session.on('Target.targetCreated', ({ targetInfo: { targetId, type, url } }) => {
      if (type === 'service_worker' && url.startsWith('chrome-extension:')) resolve(targetId);
    });
  });
  await browser.session.send('Extensions.loadUnpacked', { path: folder });
  const { session } = await browser.attach(await started);
  await untilItMayWork(session);
  return session;
}

/** On a busy computer the worker is there a moment before its rights. */
async function untilItMayWork(session: DevToolsSession): Promise<void> {
  const mayWork = async () =>
    (await session.send('Runtime.evaluate', { expression: 'typeof chrome' })).result.value === 'object';
  while (!(await mayWork())) await pause(20);
}
