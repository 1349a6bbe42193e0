import { setTimeout as pause } from 'node:timers/promises';
import type { Browser } from './Browser.ts';
import type { DevToolsSession } from './DevTools.ts';
import { openExtension } from './extension.ts';

const ANSWER_MS = 2000;

/** Mutes pages one by one. */
export class Loudspeaker {
  private readonly browser: Browser;
  private control: Promise<DevToolsSession>;

  private constructor(browser: Browser, control: Promise<DevToolsSession>) {
    this.browser = browser;
    this.control = control;
  }

  static async open(browser: Browser): Promise<Loudspeaker> {
    const control = openControl(browser);
    await control;
    return new Loudspeaker(browser, control);
  }

  /** The address is that of one page only; without one all pages are meant. */
  async setAudible(audible: boolean, url?: string): Promise<void> {
    const expression = `(async () => {
      for (const { id, url } of await chrome.tabs.query({}))
        if (url === ${JSON.stringify(url) ?? 'url'}) await chrome.tabs.update(id, { muted: ${!audible} });
    })()`;
    const { control } = this;
    if (await answers(control, expression)) return;
    // Its process has ended, which the browser tells nobody. Somebody else may have seen it first.
    if (this.control === control) this.control = openControl(this.browser);
    await answers(this.control, expression);
  }
}

const openControl = (browser: Browser) => openExtension(browser, ['tabs']);

async function answers(control: Promise<DevToolsSession>, expression: string): Promise<boolean> {
  const answer = control.then((session) => session.send('Runtime.evaluate', { expression, awaitPromise: true }));
  return Promise.race([
    answer.then(
      () => true,
      () => false,
    ),
    pause(ANSWER_MS, false, { ref: false }),
  ]);
}
