/*
 * Answers the controller's `rtmp:` requests by joining three parts: the broadcast service, the
 * saved profiles and the NDI outputs. The service is created on first need and then kept; it loads
 * and saves its configuration through the profiles, and its status events go on to the controller.
 * A request to change profiles is carried out only while nothing is streaming, and the service is
 * then given the newly active stream. Connecting first makes sure that the chosen NDI output is
 * running.
 */
import type { DesktopRequests } from '../../../shared/desktop.ts';
import type { Unread } from '../../../shared/looseValues.ts';
import { isStreaming, type RtmpConfig } from '../../../shared/outputs.ts';
import type { NdiBridge } from '../../ndi/NdiBridge.ts';
import type { Answer, DesktopPlatform, Sender } from '../../platform/DesktopPlatform.ts';
import { messageOf, ServiceError } from '../../utils/errors.ts';
import { asText, isRecord } from '../../utils/looseValues.ts';
import { RtmpBroadcastService } from '../RtmpBroadcastService.ts';
import { RtmpProfiles } from './RtmpProfiles.ts';

type Log = (message: string, details?: unknown) => void;

export interface RtmpShell {
  readonly platform: DesktopPlatform;
  readonly log: { info: Log; warn: Log; error: Log };
  /** `rtmp-broadcast.json` in the user's data folder. */
  readonly rtmpSettingsPath: string;
  /** Throws unless the controller's own page asks. */
  assertTrustedLocalControllerIpc(from: Sender): void;
}

/** Joins the broadcast to the desktop: its saved streams, its status on the controller, and the controller's requests. */
export class RtmpBridge {
  /**
   * Null until something first asks for the service; a stop leaves it in place for the next start.
   */
  private service: RtmpBroadcastService | null = null;
  private readonly profiles: RtmpProfiles;

  constructor(
    private readonly shell: RtmpShell,
    private readonly ndi: Pick<NdiBridge, 'getNdiService' | 'ensureNdiServiceStarted' | 'sendNdiRendererEvent'>,
  ) {
    const { rtmpSettingsPath, platform, log } = shell;
    this.profiles = new RtmpProfiles(rtmpSettingsPath, platform.keyStore, log.warn);
  }

  /**
   * Creates the service once. The status listener is attached here and nowhere else, so each
   * change reaches the controller a single time.
   */
  getRtmpBroadcastService(): RtmpBroadcastService {
    if (this.service) return this.service;
    const { platform, log } = this.shell;
    this.service = new RtmpBroadcastService({
      ndiService: this.ndi.getNdiService(),
      helperLauncher: (script, options) => platform.startHelper(script, options),
      // Both callbacks go to the active profile at the moment they are called, so after a switch
      // the service loads and saves the new one.
      loadConfig: () => this.profiles.active(),
      saveConfig: (config) => this.profiles.save(config),
      logger: log,
    });
    this.service.on('status', (status) => this.ndi.sendNdiRendererEvent('rtmp:status', status));
    log.info('[RTMP] Broadcast controls ready');
    return this.service;
  }

  async stopRtmpBroadcastService(): Promise<void> {
    // Stopping mustn't create a service just to stop it.
    if (!this.service) return;
    try {
      await this.service.stop();
      this.shell.log.info('[RTMP] Broadcast stopped');
    } catch (error) {
      // A failed stop is logged and not passed on, so the caller can carry on. The disconnect
      // request calls the service directly, and there the error reaches the controller.
      this.shell.log.warn('[RTMP] Broadcast did not stop cleanly', { message: messageOf(error) });
    }
  }

  registerChannels(): void {
    // Registers a handler that checks the sender before anything else: if the check throws, the
    // answer never runs. Each channel below has to go through this helper to get that check.
    const request = <Channel extends keyof DesktopRequests>(channel: Channel, answer: Answer<Channel>) =>
      this.shell.platform.handle(channel, (from, ...values) => {
        this.shell.assertTrustedLocalControllerIpc(from);
        return answer(...values);
      });
    const service = () => this.getRtmpBroadcastService();
    request('rtmp:get-config', () => service().getConfig());
    request('rtmp:get-status', () => service().getStatus());
    // Values from the page are unchecked, so anything that isn't an object counts as an empty
    // configuration.
    request('rtmp:save-config', (config) => service().saveConfig(isRecord(config) ? config : {}));
    request('rtmp:connect', (config) => this.connect(isRecord(config) ? config : {}));
    request('rtmp:disconnect', () => service().stop());
    // Listing needs only the file and doesn't create the service.
    request('rtmp:list-profiles', () => this.profiles.list());
    request('rtmp:create-profile', () => this.follow('adding another', () => this.profiles.create()));
    request('rtmp:select-profile', (id) => this.follow('switching', () => this.profiles.select(id)));
    request('rtmp:delete-profile', (id) => this.follow('deleting it', () => this.profiles.remove(id)));
  }

  /** Changes which stream is active; a broadcast that runs keeps its own. */
  private follow(doing: string, change: () => RtmpConfig) {
    const service = this.getRtmpBroadcastService();
    // The check comes before `change()`, because that already writes to the file: a refused
    // request leaves the saved streams as they were.
    if (isStreaming(service.getStatus())) {
      const message = `Disconnect the current stream before ${doing}.`;
      throw new ServiceError(message, { code: 'RTMP_PROFILE_LOCKED' });
    }
    const { streamName, server, outputId, streamKey } = change();
    // `change` may return a whole stored profile, so only the four configuration fields are handed
    // on, without its id, dates or sealed key.
    service.useConfig({ streamName, server, outputId, streamKey });
    return this.profiles.list();
  }

  private async connect(config: Unread<RtmpConfig>) {
    const { started, outputs } = await this.ndi.ensureNdiServiceStarted();
    // Without an output id render1 is used. An id that names no output gives undefined and ends in
    // the same error as an inactive one.
    const output = outputs[(asText(config.outputId) || 'render1') as keyof typeof outputs];
    if (!started || !output?.active) {
      const message = 'The selected NDI Render output is not active.';
      throw new ServiceError(message, { code: 'RTMP_NDI_SOURCE_UNAVAILABLE' });
    }
    return this.getRtmpBroadcastService().start(config);
  }
}
