/*
 * Runs a set of video and sound outputs as one service and passes its calls on to the modules that
 * do the work. The engine core holds the state they share, such as the session, the outputs and
 * the started, starting and stopping flags, and statuses are built from it. start() brings up the
 * sender first, then the outputs, then the timers and the source search; stop() waits for a start
 * in progress and takes things down again. Calls that change an output's sound or picture usually
 * adjust its capture rate and then emit a status.
 */
import { EventEmitter } from 'node:events';
import type { Unread } from '../../shared/looseValues.ts';
import type { NdiMusicCommand } from '../../shared/music.ts';
import type {
  MicrophoneConfig,
  MicrophoneControls,
  MicrophonePacket,
  MicrophoneTarget,
  NdiBufferSettings,
  NdiSource,
  OutputAudioControls,
} from '../../shared/outputs.ts';
import { ServiceError, serializeError } from '../utils/errors.ts';
import { setBufferSettings } from './bufferSettings.ts';
import { Discovery } from './discovery/Discovery.ts';
import { EngineCore, type EnginePlatform, type NdiEvents } from './EngineCore.ts';
import type { NdiReceiverState } from './EngineState.ts';
import { EventLoopWatch } from './EventLoopWatch.ts';
import { keepPictureMemory } from './helpers.ts';
import { LiveInput, type LiveInputOptions } from './liveInput/LiveInput.ts';
import { handleMusicAudioCommand } from './music/commands.ts';
import type { StreamHandlers } from './OutputFeeds.ts';
import { isOutputId, isRenderOutput } from './outputIds.ts';
import { startOutput, stopOutput } from './outputRun.ts';
import type { NdiOutput } from './outputs.ts';
import { applyCaptureFrameRate, updateOutputRates } from './pictures/pacing.ts';
import { applyTestPatternToRender } from './pictures/renderWindows.ts';
import { handleNdiVideoCommand, type NdiVideoCommandEvent } from './playback/commands.ts';
import { checkAudioSources } from './playback/sounds.ts';
import { SenderSupervisor } from './sender/SenderSupervisor.ts';
import { type NdiServiceOptions, resolveSettings } from './settings.ts';
import { setOutputAudioControls } from './sound/audioBus.ts';
import { buildStatus, type NdiServiceStatus } from './status.ts';
import { commandTestPattern, type NdiTestPatternCommand } from './testPattern.ts';

const STATUS_INTERVAL_MS = 1000;
const SOUND_CHECK_INTERVAL_MS = 2000;

export interface NdiStartOptions {
  serverBaseUrl?: string;
  renderToken?: string;
}

/** The output engine of the desktop: its public face. Each concern is a module of its own. */
export class NdiService extends EventEmitter<NdiEvents> {
  /**
   * Shared by the sender, the discovery, the live input and the helper functions, so a change made
   * through one of them is seen by the others.
   */
  private readonly core: EngineCore;
  private readonly sender: SenderSupervisor;
  private readonly discovery: Discovery;
  private readonly liveInput: LiveInput;
  private readonly eventLoop = new EventLoopWatch();
  /**
   * Set while a start runs, so that a second caller gets the same promise and stop() has something
   * to wait for.
   */
  private startInFlight: Promise<NdiServiceStatus> | null = null;
  private stopInFlight: Promise<NdiServiceStatus> | null = null;
  private statusTimer?: NodeJS.Timeout;
  private soundTimer?: NodeJS.Timeout;

  /**
   * The order matters: the core comes first because the other parts are built on it, and the live
   * input also needs the discovery. The service passes itself to the core, so super() must have
   * run by then.
   */
  constructor(platform?: EnginePlatform, options: NdiServiceOptions = {}) {
    super();
    this.core = new EngineCore(resolveSettings(options), options.logger ?? console, platform, this);
    this.sender = new SenderSupervisor(this.core);
    this.discovery = new Discovery(this.core);
    this.liveInput = new LiveInput(this.core, this.discovery);
  }

  /** Every frame that an output paints, as it is painted. */
  subscribeOutputPreview(outputId: unknown, take: unknown): () => void {
    return this.core.feeds.subscribePreview(outputId, take);
  }

  /** The programme of Render 1 or Render 2 as it goes out. An output that is streamed runs at its full rate. */
  subscribeOutputStream(outputId: string, handlers: StreamHandlers): () => void {
    const unsubscribe = this.core.feeds.subscribeStream(outputId, handlers);
    // The cast only satisfies the type checker, as the id may be render2 as well. subscribeStream
    // has already thrown for anything else, so the lookup finds an output. The id is trimmed here
    // because subscribeStream accepts it with spaces around it.
    const applyRate = () => applyCaptureFrameRate(this.core, this.core.outputs[outputId.trim() as 'render1'], true);
    applyRate();
    return () => {
      // The handlers go first, so that the rate is worked out with this stream no longer counted.
      unsubscribe();
      applyRate();
    };
  }

  /**
   * Callers that arrive during a start share its promise and its result, and their own options are
   * not used. Once the service is started, new options are not used either, so a change of session
   * needs a stop() first.
   */
  async start(options: NdiStartOptions = {}): Promise<NdiServiceStatus> {
    if (this.core.started) {
      await this.sender.hurry();
      return this.getStatus();
    }
    if (this.startInFlight) return this.startInFlight;
    // Both are checked because stop() may still be waiting for a start to end, and core.stopping
    // is not set until that wait is over.
    if (this.core.stopping || this.stopInFlight) {
      throw new ServiceError('NDI service is stopping', { code: 'NDI_SERVICE_STOPPING' });
    }
    this.core.starting = true;
    // run() is async, so even a bad option thrown in its first lines becomes a rejection and
    // passes through the handlers below. The failure is put into the status and then thrown again
    // for the caller.
    this.startInFlight = this.run(options)
      .catch((error) => {
        this.eventLoop.stop();
        this.core.startupError = serializeError(error, 'NDI_START_FAILED');
        this.core.emitStatus(true);
        throw error;
      })
      .finally(() => {
        // Cleared after success and failure alike, so that a failed start can be tried again.
        this.core.starting = false;
        this.startInFlight = null;
      });
    return this.startInFlight;
  }

  /**
   * The session is checked before anything is launched, so a missing URL or token fails without a
   * sender process. The outputs start one after another once the sender is up, and `started` turns
   * true only when all of them have come through.
   */
  private async run(options: NdiStartOptions): Promise<NdiServiceStatus> {
    const { core } = this;
    core.assertDesktop();
    core.session = session(options, core.settings);
    keepPictureMemory();
    this.eventLoop.start();
    await this.startSender();
    for (const output of core.allOutputs) await startOutput(core, output, this.sender);
    core.startupError = null;
    core.started = true;
    // Both timers are unref'd, so they do not keep the process alive by themselves. end() clears
    // them.
    this.statusTimer = setInterval(() => this.everySecond(), STATUS_INTERVAL_MS).unref();
    this.soundTimer = setInterval(() => checkAudioSources(core), SOUND_CHECK_INTERVAL_MS).unref();
    this.discovery.start();
    core.emitStatus(true);
    return this.getStatus();
  }

  private async startSender(): Promise<void> {
    try {
      await this.sender.start();
    } catch (error) {
      // The status gets a general failure first. The original error is what travels on: start()
      // records it over this one and rejects with it.
      const failure = new ServiceError('Could not start the NDI sender worker', { code: 'NDI_OUTPUT_START_FAILED' });
      this.core.startupError = serializeError(failure, 'NDI_OUTPUT_START_FAILED');
      this.core.emitStatus(true);
      throw error;
    }
  }

  /**
   * Reads the event loop delay before the status goes out, so that each tick reports its own
   * figure. The receiver counts are merely asked for here; the sender process answers later, so
   * they reach a later status.
   */
  private everySecond(): void {
    this.core.eventLoopDelayP95Ms = this.eventLoop.take();
    for (const output of this.core.allOutputs) {
      updateOutputRates(this.core, output);
      this.sender.countReceivers(output);
      applyCaptureFrameRate(this.core, output);
    }
    this.core.emitStatus();
  }

  /**
   * Throws for an output that is not Render 1 or Render 2, unlike pushMicrophoneAudio and
   * stopMicrophone, which return false for it.
   */
  configureMicrophone(config: Unread<MicrophoneConfig>) {
    const output = this.microphoneOutput(config.outputId);
    const status = output.sound.microphones.configure(config);
    applyCaptureFrameRate(this.core, output, true);
    this.core.emitStatus(true);
    return status;
  }

  /**
   * Takes an unknown value because ids come from callers unchecked; the guard narrows it before it
   * is used as a key.
   */
  private microphoneOutput(outputId: unknown): NdiOutput {
    if (isRenderOutput(outputId)) return this.core.outputs[outputId];
    throw new ServiceError('Microphone output must be Render 1 or Render 2.', {
      code: 'NDI_MICROPHONE_OUTPUT_INVALID',
    });
  }

  setMicrophoneControls(controls: Unread<MicrophoneControls>) {
    const status = this.microphoneOutput(controls.outputId).sound.microphones.control(controls);
    // A status goes out only when the controls gave a result; a falsy one is returned as it is.
    if (status) this.core.emitStatus(true);
    return status;
  }

  setOutputAudioControls(controls: Unread<OutputAudioControls>) {
    return setOutputAudioControls(this.core, controls);
  }

  setBufferSettings(settings: Unread<NdiBufferSettings>) {
    return setBufferSettings(this.core, this.liveInput, settings);
  }

  /**
   * Sound packets arrive in a steady run, so a wrong output id gives false here rather than an
   * exception, and no status is emitted for a packet.
   */
  pushMicrophoneAudio(packet: Unread<MicrophonePacket>): boolean {
    const { outputId } = packet;
    return isRenderOutput(outputId) && this.core.outputs[outputId].sound.microphones.hear(packet);
  }

  stopMicrophone(target: unknown): boolean {
    // A bare string is read as the output id with no input id. Null and undefined become an empty
    // target, which fails the check below and gives false.
    const { outputId, inputId }: Unread<MicrophoneTarget> =
      typeof target === 'string' ? { outputId: target } : (target ?? {});
    if (!isRenderOutput(outputId)) return false;
    const output = this.core.outputs[outputId];
    if (!output.sound.microphones.stop(inputId)) return false;
    applyCaptureFrameRate(this.core, output, true);
    this.core.emitStatus(true);
    return true;
  }

  /**
   * Accepts the id of any output, not just the render outputs, and gives null for an unknown one.
   * An empty inputId counts as none and gives the status of the whole output.
   */
  getMicrophoneStatus(outputId: unknown, inputId?: string) {
    if (!isOutputId(outputId)) return null;
    const { microphones } = this.core.outputs[outputId].sound;
    return inputId ? microphones.statusOf(inputId) : microphones.status();
  }

  /**
   * The command is applied to the outputs first and returns those that need a follow-up. Their
   * rate and render window are then updated, and one status covers them all.
   */
  handleTestPatternCommand(command: NdiTestPatternCommand): NdiServiceStatus {
    for (const output of commandTestPattern(this.core.outputs, command)) {
      applyCaptureFrameRate(this.core, output, true);
      applyTestPatternToRender(this.core, output);
    }
    this.core.emitStatus(true);
    return this.getStatus();
  }

  /** Plays, mutes or stops clips; false while the outputs are off. */
  handleNdiVideoCommand(event: NdiVideoCommandEvent): boolean {
    return handleNdiVideoCommand(this.core, event);
  }

  /** Music in the sound of the outputs. */
  handleMusicAudioCommand(command: Unread<NdiMusicCommand>): true {
    return handleMusicAudioCommand(this.core, command);
  }

  /** The sound of the pages on this computer's speakers. */
  setLocalAudioEnabled(enabled: unknown): { enabled: boolean } {
    // Only the boolean true turns the sound on; values such as 1 or 'true' turn it off.
    const isOn = enabled === true;
    // Stored before the loop, and kept for code that reads the setting later, since an output
    // without a live window is skipped below.
    this.core.localAudioEnabled = isOn;
    for (const output of this.core.allOutputs) {
      if (output.window && !output.window.destroyed) output.window.setAudible(isOn);
      for (const item of output.items.values()) item.applyLocalAudio();
    }
    return { enabled: isOn };
  }

  /** The sources that can be a live input: the engine's own outputs are none. */
  listSources(): NdiSource[] {
    return this.discovery.listSources();
  }

  getOutputSource(outputId: unknown): NdiSource | null {
    return this.discovery.getOutputSource(outputId);
  }

  async refresh(timeout?: number | { timeoutMs?: number }): Promise<NdiSource[]> {
    return this.discovery.refresh(timeout);
  }

  /** Shows a source to the controller, in place of the one before. */
  async startReceiver(options: LiveInputOptions): Promise<NdiReceiverState> {
    return this.liveInput.start(options);
  }

  async stopReceiver(): Promise<NdiReceiverState> {
    return this.liveInput.stop();
  }

  ackReceiverFrame(sequence: unknown): boolean {
    return this.liveInput.acknowledge(sequence);
  }

  getStatus(): NdiServiceStatus {
    return buildStatus(this.core);
  }

  /**
   * Calls made while a stop is running share it. The field is cleared when it ends, after which
   * start() is accepted again.
   */
  async stop(): Promise<NdiServiceStatus> {
    this.stopInFlight ??= this.end().finally(() => {
      this.stopInFlight = null;
    });
    return this.stopInFlight;
  }

  private async end(): Promise<NdiServiceStatus> {
    const { core } = this;
    // A start in progress is allowed to finish, so that nothing is launched behind the shutdown.
    // Its error is swallowed here because the caller of start() receives it.
    await this.startInFlight?.catch(() => {});
    // Set before the first teardown step: the sender's restart logic reads this flag and plans no
    // new process while it is true.
    core.stopping = true;
    core.started = false;
    this.eventLoop.stop();
    clearInterval(this.statusTimer);
    clearInterval(this.soundTimer);
    // at once: a search that begins from now on would be told as a failure
    const searchEnded = this.discovery.stop();
    await this.liveInput.stop();
    await searchEnded;
    await this.sender.stop();
    // allSettled lets the other outputs finish when one fails to stop, and the session is still
    // cleared afterwards.
    await Promise.allSettled(core.allOutputs.map((output) => stopOutput(output)));
    core.session = null;
    core.stopping = false;
    core.emitStatus(true);
    return this.getStatus();
  }
}

/**
 * Fills each empty or missing option from the settings and throws a TypeError when there is still
 * no usable value. An empty string counts as missing because of `||`.
 */
function session(options: NdiStartOptions, fallback: NdiStartOptions) {
  const serverBaseUrl = options.serverBaseUrl || fallback.serverBaseUrl;
  const renderToken = options.renderToken || fallback.renderToken;
  if (!serverBaseUrl) throw new TypeError('serverBaseUrl is required');
  if (!renderToken) throw new TypeError('renderToken is required');
  // Tested before the constructor runs, so that a relative or malformed URL gives this message and
  // not the parser's own.
  if (!URL.canParse(serverBaseUrl)) throw new TypeError('serverBaseUrl must be an absolute http(s) URL');
  const url = new URL(serverBaseUrl);
  if (!['http:', 'https:'].includes(url.protocol)) throw new TypeError('serverBaseUrl must use http or https');
  // The href of a URL with no path ends in a slash. One trailing slash is removed, so a path of
  // /app/ becomes /app and paths can be appended with their own slash.
  return { serverBaseUrl: url.href.replace(/\/$/, ''), renderToken: String(renderToken) };
}
