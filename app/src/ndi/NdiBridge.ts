import { OUTPUTS } from '../../shared/air.ts';
import type { DesktopEvents, DesktopRequests } from '../../shared/desktop.ts';
import type { OutputStates } from '../../shared/show.ts';
import type { Answer, DesktopPlatform, DesktopWindow, Sender } from '../platform/DesktopPlatform.ts';
import { codeOf, messageOf, type SerializedError } from '../utils/errors.ts';
import type { NdiDiagnostic } from './EngineCore.ts';
import { LiveInputBridge } from './liveInput/LiveInputBridge.ts';
import { NdiService } from './NdiService.ts';
import { packedPreviews } from './pictures/packedPreviews.ts';
import { RenderPreviews } from './pictures/RenderPreviews.ts';
import type { NdiVideoCommandEvent } from './playback/commands.ts';
import { isSoundPage } from './soundPages.ts';
import type { NdiServiceStatus } from './status.ts';

const PROCESS_SNAPSHOT_INTERVAL_MS = 15_000;

type Log = (message: string, details?: unknown) => void;

/** What the engine's bridge asks of the desktop shell. */
export interface DesktopShell {
  readonly platform: DesktopPlatform;
  readonly log: { info: Log; warn: Log; error: Log };
  serverPort(): number;
  /** Of the account that is signed in; without one the outputs stay off. */
  renderToken(): string | undefined;
  controllerWindow(): DesktopWindow | null;
  isLocalAppUrl(url: string): boolean;
  /** Throws unless the page may use the outputs. */
  assertTrustedNdiIpc(from: Sender): void;
  /** Nothing leaves this computer from these outputs. */
  noteOutputs(outputs: OutputStates): void;
  /** Stores an entry for the operator; null when it repeats the one before. */
  appendDiagnosticEntry(entry: NdiDiagnostic): { id: string; timestamp: string } | null;
  hostResourceSnapshot(roles: ProcessRoles): Promise<object>;
  systemProcessSnapshot(roles: ProcessRoles): Promise<object>;
}

/** What a process is to us, by its id. */
export type ProcessRoles = Map<number, string>;

/** Joins the engine to the desktop: its start and stop, its events on the pages, and the pages' requests. */
export class NdiBridge {
  private service: NdiService | null = null;
  private starting: Promise<NdiServiceStatus> | null = null;
  private lastProcessSnapshotAt = Number.NEGATIVE_INFINITY;
  readonly previews: RenderPreviews;
  private readonly liveInput: LiveInputBridge;

  constructor(private readonly shell: DesktopShell) {
    this.previews = new RenderPreviews({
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
    service.on('status', (status) => {
      this.sendNdiRendererEvent('ndi:status', status);
      this.shell.noteOutputs({
        silent: OUTPUTS.filter((output) => !status.outputs[`render${output}`].goesOut),
        muted: OUTPUTS.filter((output) => status.outputs[`render${output}`].audioMasterMuted),
      });
    });
    service.on('sources', (sources) => this.sendNdiRendererEvent('ndi:sources', sources));
    service.on('receiver-frame', (frame) => this.liveInput.show(frame));
    service.on('service-error', (event) => this.storeError(event));
    service.on('diagnostic', (diagnostic) => void this.storeDiagnostic(diagnostic));
    service.on('media-started', (event) => this.sendNdiRendererEvent('ndi:media-started', event));
    this.service = service;
    return service;
  }

  /** Starts the outputs, unless nobody is signed in, and what was given up of those that run. Never fails: the status says what came of it. */
  async ensureNdiServiceStarted(): Promise<NdiServiceStatus> {
    const service = this.getNdiService();
    const status = service.getStatus();
    if (status.started) return service.start();
    const renderToken = this.shell.renderToken();
    if (!this.starting && !renderToken) return status;
    this.starting ??= this.start(renderToken!).finally(() => {
      this.starting = null;
    });
    return this.starting;
  }

  private async start(renderToken: string): Promise<NdiServiceStatus> {
    const { log, serverPort } = this.shell;
    const service = this.getNdiService();
    try {
      const status = await service.start({ serverBaseUrl: `http://127.0.0.1:${serverPort()}`, renderToken });
      const names = Object.entries(status.outputs).map(([id, { sourceName }]) => [id, sourceName]);
      log.info('[NDI] Native output streams started', { ...Object.fromEntries(names), version: status.ndiVersion });
      return status;
    } catch (error) {
      log.warn('[NDI] Native service is unavailable; existing renders remain active', {
        code: codeOf(error) ?? 'NDI_START_FAILED',
        message: messageOf(error),
      });
      const status = service.getStatus();
      this.sendNdiRendererEvent('ndi:status', status);
      return status;
    }
  }

  /** A graphics update of this desktop's operator that plays, mutes or stops a clip. */
  handleNdiVideoCommand(event: NdiVideoCommandEvent): void {
    try {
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
    this.previews.stopAll();
    if (!this.service) return;
    try {
      await this.liveInput.settled();
      await this.service.stop();
      this.shell.log.info('[NDI] Native service stopped');
    } catch (error) {
      this.shell.log.warn('[NDI] Native service did not stop cleanly', { message: messageOf(error) });
    }
  }

  /** Tells the controller page; the status goes to the mixer and the music player as well. */
  sendNdiRendererEvent<Channel extends keyof DesktopEvents>(
    channel: Channel,
    ...values: DesktopEvents[Channel]
  ): boolean {
    const controller = this.shell.controllerWindow();
    if (!controller || controller.destroyed) return false;
    try {
      controller.send(channel, ...values);
    } catch (error) {
      this.shell.log.warn(`[NDI] Could not send ${channel} to the controller`, { message: messageOf(error) });
      return false;
    }
    if (channel === 'ndi:status') this.sendToStatusPages(controller, channel, ...values);
    return true;
  }

  private sendToStatusPages<Channel extends keyof DesktopEvents>(
    controller: DesktopWindow,
    channel: Channel,
    ...values: DesktopEvents[Channel]
  ): void {
    for (const window of this.shell.platform.windows()) {
      if (window === controller || window.destroyed || !this.shell.isLocalAppUrl(window.url)) continue;
      if (!isSoundPage(window.url)) continue;
      try {
        window.send(channel, ...values);
      } catch {
        // a window that is just closing misses nothing
      }
    }
  }

  private storeError({ scope, error }: { scope: string; error: SerializedError }): void {
    this.shell.log.warn('[NDI] Native service reported an error', { scope, error });
    this.shell.appendDiagnosticEntry({
      level: 'error',
      area: 'NDI output',
      code: error.code || 'NDI_SERVICE_ERROR',
      title: 'NDI output reported an error',
      message: error.message || 'The NDI output encountered an unexpected error.',
      suggestion: 'Check the affected Render output and retry the media item. Copy this log if the problem returns.',
      details: { scope },
    });
  }

  /** Findings about speed come with what the computer was doing at that moment. */
  private async storeDiagnostic(diagnostic: NdiDiagnostic): Promise<void> {
    const { appendDiagnosticEntry, hostResourceSnapshot } = this.shell;
    if (!/^NDI_(AUDIO|ADAPTIVE)_/.test(diagnostic.code)) {
      appendDiagnosticEntry.call(this.shell, diagnostic);
      return;
    }
    const roles = processRoles(diagnostic.details);
    const resources = await hostResourceSnapshot.call(this.shell, roles).then(
      (systemResources) => ({ systemResources }),
      (error) => ({ systemResourcesError: messageOf(error) }),
    );
    const entry = this.shell.appendDiagnosticEntry({ ...diagnostic, details: { ...diagnostic.details, ...resources } });
    if (entry) await this.storeProcesses(diagnostic.code, entry, roles);
  }

  private async storeProcesses(
    triggerCode: string,
    trigger: { id: string; timestamp: string },
    roles: ProcessRoles,
  ): Promise<void> {
    if (performance.now() - this.lastProcessSnapshotAt < PROCESS_SNAPSHOT_INTERVAL_MS) return;
    this.lastProcessSnapshotAt = performance.now();
    const about = { triggerDiagnosticId: trigger.id, triggerCode };
    const area = 'NDI performance';
    try {
      const snapshot = await this.shell.systemProcessSnapshot(roles);
      this.shell.appendDiagnosticEntry({
        level: 'info',
        area,
        code: 'NDI_SYSTEM_PROCESS_SNAPSHOT',
        title: 'System processes at NDI performance warning',
        message: `Top CPU processes sampled after ${triggerCode}.`,
        details: { ...about, triggerTimestamp: trigger.timestamp, ...snapshot },
      });
    } catch (error) {
      this.shell.appendDiagnosticEntry({
        level: 'warning',
        area,
        code: 'NDI_SYSTEM_PROCESS_SNAPSHOT_FAILED',
        title: 'Could not sample system processes',
        message: messageOf(error),
        details: about,
      });
    }
  }

  /** Opens the channels that the pages reach the outputs through. Each checks its sender first. */
  registerChannels(): void {
    const { platform, log } = this.shell;
    const guard = (from: Sender) => this.shell.assertTrustedNdiIpc(from);
    const request = <Channel extends keyof DesktopRequests>(channel: Channel, answer: Answer<Channel>) =>
      platform.handle(channel, (from, ...values) => {
        guard(from);
        return answer(...values);
      });
    /** These need running outputs, and start them. */
    const startedRequest = <Channel extends keyof DesktopRequests>(channel: Channel, answer: Answer<Channel>) =>
      request(channel, async (...values) => {
        await this.ensureNdiServiceStarted();
        return answer(...values);
      });
    const service = () => this.getNdiService();

    request('ndi:get-status', () => service().getStatus());
    request('ndi:set-local-audio-enabled', (enabled) => service().setLocalAudioEnabled(enabled));
    request('ndi:set-buffer-settings', (settings) => service().setBufferSettings(settings ?? {}));
    startedRequest('ndi:microphone-configure', (config) => service().configureMicrophone(config ?? {}));
    request('ndi:microphone-controls', (controls) => service().setMicrophoneControls(controls ?? {}));
    request('ndi:output-audio-controls', (controls) => service().setOutputAudioControls(controls ?? {}));
    request('ndi:microphone-stop', (target) => service().stopMicrophone(target));
    startedRequest('ndi:music-control', (command) => service().handleMusicAudioCommand(command ?? {}));
    startedRequest('ndi:test-pattern-control', (command) => service().handleTestPatternCommand(command ?? {}));
    request('ndi:list-sources', () => service().listSources());
    startedRequest('ndi:refresh-sources', () => service().refresh(1500));
    request('ndi:start-live-input', (source) => this.liveInput.start(source));
    request('ndi:stop-live-input', () => (this.service ? this.liveInput.stop() : { state: 'idle', source: null }));
    request('ndi:start-render-preview', (output) => this.previews.start(output, () => this.ensureNdiServiceStarted()));

    platform.listen('ndi:ack-frame', (from, sequence) => {
      try {
        guard(from);
      } catch {
        return;
      }
      this.liveInput.acknowledged(sequence);
    });

    platform.listen('ndi:microphone-audio', (from, packet) => {
      try {
        guard(from);
        if (this.service?.getStatus().started) this.service.pushMicrophoneAudio(packet ?? {});
      } catch (error) {
        log.warn('[NDI] Rejected microphone audio packet', { message: messageOf(error) });
      }
    });

    platform.handle('ndi:stop-render-preview', (from, outputId) => {
      try {
        guard(from);
      } catch {
        return { stopped: false };
      }
      return this.previews.stop(outputId);
    });
    // the preview keeps its own pace: that a page has drawn a frame changes nothing
    platform.listen('ndi:render-preview-ack', () => {});
  }
}

function processRoles(details: Record<string, unknown>): ProcessRoles {
  const roles: ProcessRoles = new Map([[process.pid, 'app-main']]);
  const add = (pid: unknown, role: string) => {
    if (typeof pid === 'number') roles.set(pid, role);
  };
  add(details.senderWorkerPid, 'ndi-sender');
  add(details.renderProcessId, `render-${details.output ?? 'unknown'}`);
  add(details.decoderPid, 'media-audio-decoder');
  return roles;
}
