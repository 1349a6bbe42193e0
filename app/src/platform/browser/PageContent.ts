/*
 * Loads addresses into one frame of a browser page, runs scripts there and turns the browser's
 * events into reports for the owner. The constructor subscribes to the events and starts two
 * timers, one to see whether the page answers and one to have it collect garbage. `load` shares
 * the `loading` record with the event handlers, which settle it when the document's `load` event
 * comes. No command here switches those events on, so the session must come with them enabled.
 */
import type { Protocol } from 'devtools-protocol';
import { THOROUGHLY } from '../../../shared/cleaning.ts';
import type { PageEvents } from '../DesktopPlatform.ts';
import type { Attached } from './Browser.ts';

const ANSWER_MS = 5000;
/** Something always gathers in a page, of pictures above all. */
const CLEAN_UP = `void globalThis.collectGarbage?.(${JSON.stringify(THOROUGHLY)})`;
const CLEAN_UP_MS = 30_000;

/** Tells the owner what happened to the page. */
export type Report = <E extends keyof PageEvents>(event: E, ...values: PageEvents[E]) => void;

class LoadError extends Error {
  readonly code: string;

  constructor(description: string, url: string) {
    super(`${description} (${url})`);
    // `net::ERR_ABORTED` becomes `ERR_ABORTED`; `reportFailure` puts the prefix back for its
    // description.
    this.code = description.replace('net::', '');
  }
}

/**
 * Plain values carry `value`, objects only a description, and `undefined` has neither, so its type
 * is printed.
 */
const asLine = (value: Protocol.Runtime.RemoteObject) =>
  'value' in value ? String(value.value) : (value.description ?? value.type);

/** What one frame of a page shows: its address, its scripts, its console, and how it fares. */
export class PageContent {
  url = '';
  private readonly page: Attached;
  private readonly frameId: string;
  private readonly report: Report;
  private context: string | undefined;
  private loader = '';
  private loading: { loader?: string; resolve(): void; reject(error: Error): void } | null = null;
  /**
   * The last address whose failure `fail` reported. The browser's error page for it may arrive
   * afterwards, and must not be reported a second time.
   */
  private failedUrl = '';
  /** The browser's own words about a failure stand in place of the page. */
  showsError = false;
  private readonly pulse: NodeJS.Timeout;
  private readonly cleaning: NodeJS.Timeout;
  private answering = true;

  constructor(page: Attached, frameId: string, report: Report) {
    this.page = page;
    this.frameId = frameId;
    this.report = report;
    this.pulse = setInterval(() => this.feelPulse(), ANSWER_MS);
    this.pulse.unref();
    this.cleaning = setInterval(() => page.session.tell('Runtime.evaluate', { expression: CLEAN_UP }), CLEAN_UP_MS);
    this.cleaning.unref();
    this.listen();
  }

  async load(url: string): Promise<void> {
    this.loading?.reject(new LoadError('net::ERR_ABORTED', this.url));
    const loaded = new Promise<void>((resolve, reject) => {
      this.loading = { resolve, reject };
    });
    // Kept to tell, after the wait below, whether this load is still the current one.
    const { loading } = this;
    // The promise may be rejected before anybody awaits it, or when `load` has already left by
    // another way; this keeps such a rejection from going unhandled.
    loaded.catch(() => {});
    this.failedUrl = '';
    const { errorText, loaderId } = await this.page.session.send('Page.navigate', { url, frameId: this.frameId });
    if (this.loading && this.loading !== loading) return loaded; // another load took its place
    if (errorText) return this.fail(new LoadError(errorText, url), url);
    if (!loaderId || loaderId === this.loader) return; // the same document, or one that was quick
    // From here on, the `load` event of another document no longer settles this load.
    if (this.loading) this.loading.loader = loaderId;
    await loaded;
  }

  async run(script: string): Promise<unknown> {
    // The context makes the script run in this frame's own world, which matters when the frame is
    // an iframe within the page. A promise that the script gives is awaited, and its rejection
    // comes back as `exceptionDetails` too.
    const answer = await this.page.session.send('Runtime.evaluate', {
      expression: script,
      uniqueContextId: this.context,
      awaitPromise: true,
      returnByValue: true,
      userGesture: true,
    });
    const thrown = answer.exceptionDetails;
    if (thrown) throw new Error(thrown.exception?.description ?? thrown.text);
    return answer.result.value;
  }

  /** Nothing is reported after this. */
  end(): void {
    clearInterval(this.pulse);
    clearInterval(this.cleaning);
    this.loading?.reject(new LoadError('net::ERR_ABORTED', this.url));
    this.loading = null;
  }

  private listen(): void {
    const { session, browser, targetId } = this.page;
    session.on('Runtime.executionContextCreated', ({ context }) => {
      // A frame can have further contexts, isolated from its scripts; only the default one is that
      // of the page itself. Every new document brings a new one.
      const { frameId, isDefault } = context.auxData ?? {};
      if (frameId === this.frameId && isDefault) this.context = context.uniqueId;
    });
    session.on('Runtime.consoleAPICalled', ({ args }) => {
      this.report('console', args.map(asLine).join(' '));
    });
    session.on('Page.frameStartedLoading', ({ frameId }) => {
      if (frameId === this.frameId) this.report('load-started');
    });
    session.on('Page.frameStoppedLoading', ({ frameId }) => {
      if (frameId === this.frameId) this.report('load-stopped');
    });
    session.on('Page.frameNavigated', ({ frame }) => {
      if (frame.id !== this.frameId) return;
      // For an error page `unreachableUrl` is the address that was asked for, while `url` is that
      // of the error page. The fragment comes apart from the address.
      this.url = frame.unreachableUrl ?? frame.url + (frame.urlFragment ?? '');
      this.showsError = frame.unreachableUrl !== undefined;
      // A load that somebody waits for fails with the browser's own words; the page's own attempts end here.
      if (this.showsError && !this.loading && this.url !== this.failedUrl) this.reportFailure('ERR_FAILED', this.url);
    });
    session.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
      if (frameId === this.frameId) this.url = url;
    });
    session.on('Page.lifecycleEvent', ({ frameId, loaderId, name }) => {
      if (frameId === this.frameId && name === 'load') this.loaded(loaderId);
    });
    // Crashes are told to the browser's session, for whichever target, so the id has to be
    // compared.
    browser.session.on('Target.targetCrashed', ({ targetId: crashed, status, errorCode }) => {
      if (crashed === targetId) this.report('gone', { reason: status, exitCode: errorCode });
    });
  }

  private loaded(loader: string): void {
    // An error page fires `load` as well, but must not count as a success.
    if (this.showsError) return;
    this.loader = loader;
    this.report('loaded');
    // While the load of document B is awaited, an event of document A is reported yet leaves the
    // promise waiting.
    if (!this.loading || (this.loading.loader && this.loading.loader !== loader)) return;
    this.loading.resolve();
    this.loading = null;
  }

  private fail(error: LoadError, url: string): never {
    // Cleared before the report, so that a load which the owner starts in answer to it is not
    // wiped out.
    this.loading = null;
    this.failedUrl = url;
    this.reportFailure(error.code, url);
    throw error;
  }

  private reportFailure(code: string, url: string): void {
    this.report('load-failed', { code, description: `net::${code}`, url });
  }

  private async feelPulse(): Promise<void> {
    // At 4900 ms the verdict falls just before the next pulse at 5000. A failed command counts as
    // an answer too; only silence makes the page unresponsive.
    const late = setTimeout(() => this.setAnswering(false), ANSWER_MS - 100);
    late.unref();
    await this.page.session.send('Runtime.evaluate', { expression: '0' }).catch(() => {});
    clearTimeout(late);
    this.setAnswering(true);
  }

  private setAnswering(answering: boolean): void {
    // A page that hangs for several pulses is reported once, and once more when it answers again.
    if (answering === this.answering) return;
    this.answering = answering;
    this.report(answering ? 'responsive' : 'unresponsive');
  }
}
