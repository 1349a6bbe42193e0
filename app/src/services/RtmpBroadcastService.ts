/*
 * Runs one broadcast at a time and tells its status to listeners. A start merges and checks the
 * settings, opens a TLS tunnel for rtmps, and starts ffmpeg behind a bridge process or fed from
 * here. From then on the encoder's events and a watch that ticks each second drive the status:
 * progress in media time makes it live, its absence ends it. Each attempt has an object of its
 * own, whose ended flag silences late events and makes a start stop at its next step. Failing and
 * stopping both pass through release, which frees the place for the next start.
 */
import { EventEmitter } from 'node:events';
import type { Unread } from '../../shared/looseValues.ts';
import type { RtmpConfig } from '../../shared/outputs.ts';
import type { NdiService } from '../ndi/NdiService.ts';
import type { NdiLogger } from '../ndi/settings.ts';
import { coded, codeOf, messageOf, type ServiceError } from '../utils/errors.ts';
import { ffmpegExecutable } from '../utils/ffmpegExecutable.ts';
import { type HelperLauncher, startBridgeEncoder } from './rtmp/bridgeEncoder.ts';
import { DEFAULT_RTMP_CONFIG, draftRtmpConfig, normalizeRtmpConfig } from './rtmp/config.ts';
import type { Encoder, EncoderEvents } from './rtmp/encoderProcess.ts';
import { encoderFailure, encoderLog, mediaTimeOf, ProgressLines } from './rtmp/encoderText.ts';
import { buildEndpoint, buildFfmpegArgs } from './rtmp/ffmpegArgs.ts';
import { startPipeEncoder } from './rtmp/pipeEncoder.ts';
import { resolveOutputSource } from './rtmp/source.ts';
import { DeliveredRate, firstStatus, type RtmpBroadcastStatus } from './rtmp/status.ts';
import { TlsTunnel } from './rtmp/TlsTunnel.ts';

const DIAGNOSTIC_TAIL = 6000;
/** A short hitch heals by itself: from when on the operator hears of it, and when the stream, or its start, has failed. */
const HITCH_SECONDS = 3;
const GONE_SECONDS = 20;
const NOT_ACCEPTED = `The RTMP server did not accept the broadcast within ${GONE_SECONDS} seconds.`;

export interface RtmpBroadcastOptions {
  ndiService: NdiService;
  logger?: NdiLogger;
  ffmpegPath?: string;
  platform?: NodeJS.Platform;
  /** With it every broadcast runs in a process of its own; without it this process feeds ffmpeg. */
  helperLauncher?: HelperLauncher;
  ndiModulePath?: string;
  /**
   * Without these two the settings begin with the defaults and last as long as the service.
   */
  loadConfig?: () => unknown;
  saveConfig?: (config: RtmpConfig) => unknown;
}

/** One broadcast from its start to its end. Once it has ended, nothing that it still says counts. */
interface Broadcast {
  config: RtmpConfig;
  ended: boolean;
  encoder?: Encoder;
  tunnel?: TlsTunnel;
  tail: string;
  lines: ProgressLines;
  rate: DeliveredRate;
  /** How far the server has taken the stream, and for how many seconds it has taken no more. */
  mediaTime: number;
  /**
   * Counted in ticks of the watch and set back to zero by progress in media time.
   */
  silentSeconds: number;
  watch?: NodeJS.Timeout;
}

/** Streams Render 1 or Render 2 to an RTMP or RTMPS server. */
export class RtmpBroadcastService extends EventEmitter<{ status: [RtmpBroadcastStatus] }> {
  private readonly platform: NodeJS.Platform;
  private readonly logger: NdiLogger;
  private status: RtmpBroadcastStatus;
  private config: RtmpConfig | null = null;
  /**
   * Set from the first moment of a start until release; as long as it is set, another start is
   * refused.
   */
  private broadcast: Broadcast | null = null;

  constructor(private readonly options: RtmpBroadcastOptions) {
    super();
    if (!options?.ndiService) throw new TypeError('ndiService is required');
    this.platform = options.platform ?? process.platform;
    this.logger = options.logger ?? console;
    this.status = firstStatus(this.platform);
  }

  getStatus(): RtmpBroadcastStatus {
    return { ...this.status };
  }

  async getConfig(): Promise<RtmpConfig> {
    // Loaded at the first need and kept; callers get copies, so they can't change the settings
    // behind the service's back.
    this.config ??= await this.loadConfig();
    return { ...this.config };
  }

  private async loadConfig(): Promise<RtmpConfig> {
    try {
      const loaded = await this.options.loadConfig?.();
      // A stored configuration may lack its key, which a start demands later. If loading or
      // checking fails, the defaults step in and no error gets out.
      return normalizeRtmpConfig(loaded ?? DEFAULT_RTMP_CONFIG, { requireKey: false });
    } catch {
      return { ...DEFAULT_RTMP_CONFIG };
    }
  }

  /** Follows a stream that was chosen, complete or not. Nothing is stored. */
  useConfig(input: Unread<RtmpConfig>): RtmpConfig {
    const config = draftRtmpConfig(input);
    this.config = config;
    const { streamName, server, outputId } = config;
    // The fields are set without an event, so listeners learn of them with the next change. The
    // key itself stays out of the status, which says just whether there is one.
    Object.assign(this.status, { streamName, server, outputId, hasStreamKey: config.streamKey !== '' });
    return { ...config };
  }

  async saveConfig(input: Unread<RtmpConfig>): Promise<RtmpConfig> {
    // Fields that are undefined are dropped before the merge, since spread over the stored
    // settings they would erase them. An empty string is a value and does replace the stored one.
    const config = this.useConfig({ ...(await this.getConfig()), ...given(input) });
    await this.options.saveConfig?.({ ...config });
    return config;
  }

  async start(input: Unread<RtmpConfig> = {}): Promise<RtmpBroadcastStatus> {
    if (this.broadcast) throw coded('RTMP broadcast is already connected.', 'RTMP_ALREADY_CONNECTED');
    const broadcast: Broadcast = {
      config: DEFAULT_RTMP_CONFIG,
      ended: false,
      tail: '',
      lines: new ProgressLines(),
      rate: new DeliveredRate(),
      mediaTime: 0,
      silentSeconds: 0,
    };
    // The place is taken before the first await, so a second start that comes while the settings
    // load is already refused.
    this.broadcast = broadcast;
    try {
      broadcast.config = normalizeRtmpConfig({ ...(await this.getConfig()), ...given(input) });
      this.config = broadcast.config;
      await this.options.saveConfig?.({ ...broadcast.config });
    } catch (error) {
      // Settings that don't pass free the place again and go to the caller as an error; the status
      // hasn't changed by then.
      this.release(broadcast);
      throw error;
    }
    // A stop may have come while the settings were loaded or saved.
    if (broadcast.ended) return this.getStatus();
    this.tellConnecting(broadcast.config);
    try {
      // If the encoder exits before it is ready, its event has already ended the broadcast and set
      // the error. The start then returns that status instead of throwing a second error over it.
      await this.connect(broadcast);
    } catch (error) {
      // who stopped a start wants no error for it
      if (broadcast.ended) return this.getStatus();
      throw this.startFailed(broadcast, error);
    }
    return this.getStatus();
  }

  private tellConnecting({ streamName, server, outputId }: RtmpConfig): void {
    // Starting from the first status clears the error and the figures of an earlier broadcast.
    this.change({
      ...firstStatus(this.platform),
      state: 'connecting',
      streamName,
      server,
      outputId,
      hasStreamKey: true,
      message: 'Connecting…',
    });
    this.logger.info?.('[RTMP] Connecting broadcast', { outputId });
  }

  private async connect(broadcast: Broadcast): Promise<void> {
    const { config } = broadcast;
    const { ndiService, helperLauncher, ndiModulePath = '' } = this.options;
    const ffmpegPath = this.options.ffmpegPath ?? ffmpegExecutable ?? 'ffmpeg';
    // Without a launcher, or without a source for the output, the broadcast takes the way through
    // the pipe below.
    const source = helperLauncher && (await resolveOutputSource(ndiService, config.outputId));
    if (!broadcast.ended && new URL(config.server).protocol === 'rtmps:') {
      broadcast.tunnel = await TlsTunnel.open(config, this.logger);
    }
    // Asked again because opening the tunnel takes time. A stop in the meantime has run release
    // before the tunnel was known, so it has to be closed here or it would stay open.
    if (broadcast.ended) {
      broadcast.tunnel?.close();
      return;
    }
    const transport = broadcast.tunnel?.transport ?? null;
    const { platform } = this;
    const { outputId } = config;
    const events = this.eventsOf(broadcast);
    if (helperLauncher && source) {
      // The two ways deliver different pictures: the bridge uyvy422, the pipe colour that is
      // multiplied by alpha already. The arguments must match, or the filter would treat the
      // colour wrongly.
      const ffmpegArgs = buildFfmpegArgs(config, transport, { platform, inputPixelFormat: 'uyvy422' });
      const bridge = { source, outputId, ndiModulePath, ffmpegPath, ffmpegArgs };
      broadcast.encoder = startBridgeEncoder(helperLauncher, bridge, events, this.logger);
    } else {
      const ffmpegArgs = buildFfmpegArgs(config, transport, { platform, premultiplied: true });
      broadcast.encoder = startPipeEncoder({ ndi: ndiService, outputId, ffmpegPath, ffmpegArgs }, events);
    }
    // The watch begins before the encoder is ready, so a slow start counts towards the twenty
    // seconds too. With unref it doesn't keep the process alive.
    broadcast.watch = setInterval(() => this.countSilence(broadcast), 1000).unref();
    // The encoder is stored before this wait, so that a stop or a failure during it can reach the
    // process.
    await broadcast.encoder.ready;
  }

  private startFailed(broadcast: Broadcast, error: unknown): ServiceError {
    const bridged = this.options.helperLauncher !== undefined;
    // The general sentences serve for an error without words of its own, and the general codes for
    // one without a code.
    const message =
      messageOf(error) || (bridged ? 'Could not start the direct NDI bridge.' : 'Could not start the RTMP encoder.');
    const code = codeOf(error) ?? (bridged ? 'RTMP_NDI_START_FAILED' : 'RTMP_ENCODER_START_FAILED');
    this.fail(broadcast, message, code);
    return coded(message, code);
  }

  /** What the encoder says, as long as its broadcast is the one that runs. */
  private eventsOf(broadcast: Broadcast): EncoderEvents {
    // The flag is read when the event comes, not when the handler is made. So one check here
    // covers whatever still arrives after the end.
    const ifRunning =
      <Values extends unknown[]>(react: (...values: Values) => void) =>
      (...values: Values) => {
        if (!broadcast.ended) react(...values);
      };
    return {
      text: ifRunning((chunk) => {
        // The last 6,000 characters stay: 5,990 with 100 more make 6,090, and the first 90 go. The
        // reason for an end stands among the last words.
        broadcast.tail = (broadcast.tail + chunk).slice(-DIAGNOSTIC_TAIL);
      }),
      progress: ifRunning((chunk) => {
        // A chunk may end in the middle of a line, so the broadcast's own ProgressLines carries
        // over between chunks.
        for (const line of broadcast.lines.take(chunk)) this.takeProgress(broadcast, line);
      }),
      counted: ifRunning((counts) => this.change(counts)),
      exited: ifRunning((code, signal) => this.encoderExited(broadcast, code, signal)),
      failed: ifRunning((message, error) => this.fail(broadcast, message, codeOf(error) ?? 'RTMP_ERROR')),
    };
  }

  /**
   * Handles one line of ffmpeg's progress, such as fps=25.0. The encoder's own figure is replaced
   * by the rate of delivery as soon as there is one.
   */
  private takeProgress(broadcast: Broadcast, line: string): void {
    const fps = /^fps=\s*(\d+(?:\.\d+)?)$/.exec(line)?.[1];
    if (fps) this.status.encodedFps = Number(fps);
    const mediaTime = mediaTimeOf(line);
    const delivered = broadcast.rate.take(mediaTime, performance.now());
    if (delivered !== null) this.status.encodedFps = delivered;
    // A time that repeats or falls back is no progress, and the silence goes on counting. A block
    // of progress ends with its progress= line, so a live stream announces its figures once a
    // block and not with each line.
    if (mediaTime > broadcast.mediaTime) this.serverTakes(broadcast, mediaTime);
    else if (line.startsWith('progress=') && this.status.state === 'live') this.change({});
  }

  /**
   * The first progress makes the stream live and sets its start. Later ones set the count back and
   * take away a message about silence, which listeners see with the next progress= line.
   */
  private serverTakes(broadcast: Broadcast, mediaTime: number): void {
    Object.assign(broadcast, { mediaTime, silentSeconds: 0 });
    this.status.message = 'Live';
    if (this.status.state === 'live') return;
    this.change({ state: 'live', startedAt: new Date().toISOString() });
    this.logger.info?.('[RTMP] Server is receiving the broadcast', { outputId: broadcast.config.outputId });
  }

  /**
   * On a live stream the third silent second changes the message and sets the rate to 0, and the
   * twentieth ends the broadcast. While it connects, nothing is told before the twentieth.
   */
  private countSilence(broadcast: Broadcast): void {
    if (broadcast.ended) return;
    broadcast.silentSeconds += 1;
    const { silentSeconds } = broadcast;
    const message = `The server has taken nothing for ${silentSeconds} seconds.`;
    const isGone = silentSeconds >= GONE_SECONDS;
    // some accept the connection, and never say a word
    if (this.status.state === 'connecting') {
      if (isGone) this.fail(broadcast, NOT_ACCEPTED, 'RTMP_CONNECT_TIMEOUT');
    } else if (isGone) this.fail(broadcast, message, 'RTMP_SERVER_SILENT');
    else if (silentSeconds >= HITCH_SECONDS) this.change({ message, encodedFps: 0 });
  }

  private encoderExited(broadcast: Broadcast, code: number | null, signal: string | null): void {
    const { config, tunnel } = broadcast;
    // ffmpeg knows the tunnel only, whose address nobody has typed
    const tail = tunnel ? broadcast.tail.replaceAll(tunnel.transport.endpoint, buildEndpoint(config)) : broadcast.tail;
    // The tunnel has seen the server itself, so its reason goes before what ffmpeg says, which
    // notices no more than a closed local connection.
    const message = tunnel?.failure ?? encoderFailure(config, tail, code);
    const diagnostic = encoderLog(config, tail);
    this.logger.warn?.('[RTMP] Encoder stopped before or during broadcast', { code, signal, message, diagnostic });
    this.fail(broadcast, message, 'RTMP_ENCODER_EXITED');
  }

  /**
   * The release comes before the kill: it marks the broadcast as ended, so the exit that the kill
   * causes is ignored and can't replace this message.
   */
  private fail(broadcast: Broadcast, message: string, code: string): void {
    this.release(broadcast);
    broadcast.encoder?.kill();
    this.change({ state: 'error', startedAt: null, message, error: { code, message } });
  }

  /**
   * Calling this twice does no harm. The comparison keeps a late call for an old broadcast from
   * clearing the place of a newer one.
   */
  private release(broadcast: Broadcast): void {
    broadcast.ended = true;
    clearInterval(broadcast.watch);
    broadcast.tunnel?.close();
    if (this.broadcast === broadcast) this.broadcast = null;
  }

  /** Ends the broadcast, or the start of one. */
  async stop(): Promise<RtmpBroadcastStatus> {
    const { broadcast } = this;
    if (!broadcast) {
      this.change({ state: 'disconnected', message: 'Not connected' });
      return this.getStatus();
    }
    // The flag quiets the encoder's events at once, but the place stays taken until the encoder
    // has stopped, so a new start can't overlap with the old process.
    broadcast.ended = true;
    this.change({ state: 'stopping', message: 'Disconnecting…' });
    await broadcast.encoder?.stop();
    // The tunnel closes here, after the encoder, which can use it until its own end.
    this.release(broadcast);
    this.change({ state: 'disconnected', startedAt: null, message: 'Not connected', error: null });
    return this.getStatus();
  }

  /**
   * Merges the change and sends listeners a copy; an empty change just announces fields that were
   * set directly.
   */
  private change(change: Partial<RtmpBroadcastStatus>): void {
    Object.assign(this.status, change);
    this.emit('status', this.getStatus());
  }
}

/** The fields that a caller gave; the others keep their stored value. */
const given = (input: Unread<RtmpConfig>): Unread<RtmpConfig> =>
  Object.fromEntries(Object.entries(input ?? {}).filter(([, value]) => value !== undefined));

export { buildEndpoint, buildFfmpegArgs } from './rtmp/ffmpegArgs.ts';
export { normalizeRtmpConfig };
