import { mkdir, writeFile } from 'node:fs/promises';
import path from 'node:path';
import type { Browser } from '../browser/Browser.ts';
import type { DevToolsSession } from '../browser/DevTools.ts';

const MANIFEST = { manifest_version: 3, name: 'Loudspeaker', version: '1', permissions: ['tabs'] };

/** Mutes pages one by one. Only an extension may do that, so this is a very small one. */
export class Loudspeaker {
  private readonly control: DevToolsSession;

  private constructor(control: DevToolsSession) {
    this.control = control;
  }

  static async open(browser: Browser, profile: string): Promise<Loudspeaker> {
    const folder = path.join(profile, 'Loudspeaker');
    await mkdir(folder);
    await writeFile(path.join(folder, 'manifest.json'), JSON.stringify(MANIFEST));
    await writeFile(path.join(folder, 'control.html'), '<!doctype html>');
    const { id } = await browser.session.send('Extensions.loadUnpacked', { path: folder });
    const { session } = await browser.openPage({ url: `chrome-extension://${id}/control.html` });
    return new Loudspeaker(session);
  }

  /** The address is that of one page only. */
  async setAudible(url: string, audible: boolean): Promise<void> {
    const expression = `(async () => {
      const tab = (await chrome.tabs.query({})).find(({ url }) => url === ${JSON.stringify(url)});
      if (tab) await chrome.tabs.update(tab.id, { muted: ${!audible} });
    })()`;
    await this.control.send('Runtime.evaluate', { expression, awaitPromise: true });
  }
}
