/*
 * Owns the one engine and stands between it and the desktop. The engine is made on first use and
 * its listeners are attached there; from then on its events go to the controller page, to the
 * reports or to the live input. Requests travel the other way through the channels that
 * `registerChannels` opens. Starts that overlap share one promise, and a stop keeps the engine
 * object, so a later start uses the same engine with the same listeners. Failures of start, stop
 * and sending are logged here.
 */
import { OUTPUTS } from '../../shared/air.ts';
import type { DesktopEvents } from '../../shared/desktop.ts';
import type { DesktopWindow } from '../platform/DesktopPlatform.ts';
import { codeOf, messageOf } from '../utils/errors.ts';
import type { DesktopShell } from './desktopShell.ts';
import { EngineReports } from './EngineReports.ts';
import { LiveInputBridge } from './liveInput/LiveInputBridge.ts';
import { NdiService } from './NdiService.ts';
import { openPageChannels } from './pageChannels.ts';
import { packedPreviews } from './pictures/packedPreviews.ts';
import { RenderPreviews } from './pictures/RenderPreviews.ts';
import type { NdiVideoCommandEvent } from './playback/commands.ts';
import { isSoundPage } from './soundPages.ts';
import type { NdiServiceStatus } from './status.ts';

/** Joins the engine to the desktop: its start and stop, its events on the pages, and the pages' requests. */
export class NdiBridge {
  private service: NdiService | null = null;
  /**
   * The start under way, which later callers join; null when there is none.
   */
  private starting: Promise<NdiServiceStatus> | null = null;
  readonly previews: RenderPreviews;
  private readonly liveInput: LiveInputBridge;
  private readonly reports: EngineReports;

  constructor(private readonly shell: DesktopShell) {
    this.reports = new EngineReports(shell);
    this.previews = new RenderPreviews({
      // Looked up when a preview subscribes, so building the bridge doesn't yet build an engine.
      subscribe: (outputId, take) => this.getNdiService().subscribeOutputPreview(outputId, take),
      send: packedPreviews((frame) => this.sendNdiRendererEvent('ndi:render-preview-frame', frame)),
    });
    this.liveInput = new LiveInputBridge({
      service: () => this.getNdiService(),
      ensureStarted: () => this.ensureNdiServiceStarted(),
      send: (frame) => this.sendNdiRendererEvent('ndi:frame', frame),
    });
  }

  /** The one engine, made when it is first needed. */
  getNdiService(): NdiService {
    if (this.service) return this.service;
    const { log, platform } = this.shell;
    const logger = { debug: (message: string) => log.info(message), info: log.info, warn: log.warn, error: log.error };
    const service = new NdiService(platform, { logger });
    // A status has two readers: the pages show it, and the shell learns which outputs are silent
    // or muted. `render${output}` turns an output into the engine's id for it, such as `render1`.
    service.on('status', (status) => {
      this.sendNdiRendererEvent('ndi:status', status);
      this.shell.noteOutputs({
        silent: OUTPUTS.filter((output) => !status.outputs[`render${output}`].goesOut),
        muted: OUTPUTS.filter((output) => status.outputs[`render${output}`].audioMasterMuted),
      });
    });
    service.on('sources', (sources) => this.sendNdiRendererEvent('ndi:sources', sources));
    service.on('receiver-frame', (frame) => this.liveInput.show(frame));
    service.on('service-error', (event) => this.reports.storeError(event));
    // The report waits for readings of the computer; the engine's emit doesn't wait for the
    // report.
    service.on('diagnostic', (diagnostic) => void this.reports.storeDiagnostic(diagnostic));
    service.on('media-started', (event) => this.sendNdiRendererEvent('ndi:media-started', event));
    // Kept only once all listeners are attached, so whoever gets the engine from here gets it
    // wired.
    this.service = service;
    return service;
  }

  /** Starts the outputs, unless nobody is signed in, and what was given up of those that run. Never fails: the status says what came of it. */
  async ensureNdiServiceStarted(): Promise<NdiServiceStatus> {
    const service = this.getNdiService();
    const status = service.getStatus();
    // Checked before the token: an engine that runs is asked again even if nobody is signed in by
    // now.
    if (status.started) return service.start();
    const renderToken = this.shell.renderToken();
    // A start under way is joined without a token of one's own. With neither, the present status
    // is the answer.
    if (!this.starting && !renderToken) return status;
    // The token can't be missing where it is used: this side runs only when no start is under way,
    // and then the line above has returned without one. Clearing the field afterwards, whether the
    // start worked or failed, lets the next call try again.
    this.starting ??= this.start(renderToken!).finally(() => {
      this.starting = null;
    });
    return this.starting;
  }

  private async start(renderToken: string): Promise<NdiServiceStatus> {
    const { log, serverPort } = this.shell;
    const service = this.getNdiService();
    try {
      // The port is read at each start, as the server's address belongs to the run and not to the
      // engine.
      const status = await service.start({ serverBaseUrl: `http://127.0.0.1:${serverPort()}`, renderToken });
      const names = Object.entries(status.outputs).map(([id, { sourceName }]) => [id, sourceName]);
      log.info('[NDI] Native output streams started', { ...Object.fromEntries(names), version: status.ndiVersion });
      return status;
    } catch (error) {
      log.warn('[NDI] Native service is unavailable; existing renders remain active', {
        code: codeOf(error) ?? 'NDI_START_FAILED',
        message: messageOf(error),
      });
      // Sent from here whether or not the engine emitted it, because `emitStatus` holds back a
      // status equal to the last. The caller gets the same status instead of an error.
      const status = service.getStatus();
      this.sendNdiRendererEvent('ndi:status', status);
      return status;
    }
  }

  /** A graphics update of this desktop's operator that plays, mutes or stops a clip. */
  handleNdiVideoCommand(event: NdiVideoCommandEvent): void {
    try {
      // Uses the field and not `getNdiService`, so a command without an engine does nothing and
      // doesn't make one.
      this.service?.handleNdiVideoCommand(event);
    } catch (error) {
      this.shell.log.warn('[NDI] Could not route video audio command', { message: messageOf(error) });
    }
  }

  /** Nobody speaks into them any more; left open and silent, they would make everything else quieter. */
  closeMicrophones(): void {
    for (const output of ['render1', 'render2']) this.service?.stopMicrophone(output);
  }

  async stopNdiService(): Promise<void> {
    // Comes before the check for an engine, so previews end in any case.
    this.previews.stopAll();
    if (!this.service) return;
    try {
      // The live input works with the same engine, so its work is waited for before the engine
      // stops.
      await this.liveInput.settled();
      await this.service.stop();
      this.shell.log.info('[NDI] Native service stopped');
    } catch (error) {
      // Logged and not thrown, so whatever else the caller has to close can go on.
      this.shell.log.warn('[NDI] Native service did not stop cleanly', { message: messageOf(error) });
    }
  }

  /** Tells the controller page; the status goes to the mixer and the music player as well. */
  sendNdiRendererEvent<Channel extends keyof DesktopEvents>(
    channel: Channel,
    ...values: DesktopEvents[Channel]
  ): boolean {
    const controller = this.shell.controllerWindow();
    // False means that the controller didn't get the event. The other pages are then passed over
    // as well, since they come after it.
    if (!controller || controller.destroyed) return false;
    try {
      controller.send(channel, ...values);
    } catch (error) {
      this.shell.log.warn(`[NDI] Could not send ${channel} to the controller`, { message: messageOf(error) });
      return false;
    }
    // Other events concern the controller alone.
    if (channel === 'ndi:status') this.sendToStatusPages(controller, channel, ...values);
    return true;
  }

  private sendToStatusPages<Channel extends keyof DesktopEvents>(
    controller: DesktopWindow,
    channel: Channel,
    ...values: DesktopEvents[Channel]
  ): void {
    for (const window of this.shell.platform.windows()) {
      // The controller has had the status already, and addresses outside the app get nothing.
      if (window === controller || window.destroyed || !this.shell.isLocalAppUrl(window.url)) continue;
      if (!isSoundPage(window.url)) continue;
      try {
        window.send(channel, ...values);
      } catch {
        // a window that is just closing misses nothing
      }
    }
  }

  /** Lets the pages reach the outputs. */
  registerChannels(): void {
    // `service` makes the engine if there is none, while `running` gives null then. Both are
    // functions because the engine may not exist yet when the channels open.
    openPageChannels(this.shell, {
      service: () => this.getNdiService(),
      running: () => this.service,
      ensureStarted: () => this.ensureNdiServiceStarted(),
      liveInput: this.liveInput,
      previews: this.previews,
    });
  }
}
