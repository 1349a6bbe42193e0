/*
 * Mutes and unmutes browser tabs through an extension's chrome.tabs, over the one session that
 * open() gets for all later calls.
 */
import type { Browser } from '../browser/Browser.ts';
import type { DevToolsSession } from '../browser/DevTools.ts';
import { openExtension } from '../browser/extension.ts';

/** Mutes pages one by one. */
export class Loudspeaker {
  private readonly control: DevToolsSession;

  private constructor(control: DevToolsSession) {
    this.control = control;
  }

  static async open(browser: Browser): Promise<Loudspeaker> {
    return new Loudspeaker(await openExtension(browser, ['tabs']));
  }

  /** The address is that of one page only. */
  async setAudible(url: string, audible: boolean): Promise<void> {
    // The address goes in as a quoted string literal, and audible true becomes muted: false. An
    // address that no tab has changes nothing.
    const expression = `(async () => {
      const tab = (await chrome.tabs.query({})).find(({ url }) => url === ${JSON.stringify(url)});
      if (tab) await chrome.tabs.update(tab.id, { muted: ${!audible} });
    })()`;
    // Without awaitPromise this would return before the tab is updated.
    await this.control.send('Runtime.evaluate', { expression, awaitPromise: true });
  }
}
