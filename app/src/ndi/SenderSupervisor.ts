/*
 * Launches a child process that sends the outputs' pictures and sound, and launches it again after
 * a crash. Frames go out as messages, with the pictures in shared memory slots where that works,
 * and the child's reports free those slots and update the outputs. A launch counts as done when
 * the child reports ready; until then frames are refused. The current process, the shared pictures
 * and the restart count live here, while readiness and pending counts sit on the core and its
 * outputs.
 */
import type { ChildProcess } from 'node:child_process';
import { codeOf, type SerializedError, ServiceError, serializeError } from '../utils/errors.ts';
import { clockNow } from './clock.ts';
import type { EngineCore } from './EngineCore.ts';
import { FOURCC_BGRA, FRAME_TYPE_PROGRESSIVE, isShared, type NdiAudioFrame, type SharedPicture } from './frames.ts';
import { endHelper, logHelperOutput, PICTURE_MEMORY, postTo } from './helpers.ts';
import { isOutputId, type NdiOutput } from './outputs.ts';
import { advertisedRate } from './pacing.ts';
import { unpremultiplyBgra } from './pixels.ts';
import type { SenderCommand, SenderReport } from './senderMessages.ts';
import { takeOutputReport } from './senderReports.ts';
import { PictureWriter } from './sharedPictures.ts';

const THREAD_POOL_SIZE = 16;
const READY_TIMEOUT_MS = 10_000;
const STABLE_MS = 15_000;
const MAX_RESTARTS = 5;
/**
 * Counted per output. It also sets the size of the shared memory, which has this many slots for
 * each output.
 */
const MAX_PENDING_VIDEO_SENDS = 2;

/**
 * Picks the one report shape that carries the given type, so a handler can read its fields without
 * a cast.
 */
type Report<Type extends SenderReport['type']> = Extract<SenderReport, { type: Type }>;

/**
 * State that belongs to one child and not to the supervisor, so that a late exit of an old process
 * releases its own slots and leaves those of its successor alone.
 */
interface SenderProcess {
  child: ChildProcess;
  ready: boolean;
  stopping: boolean;
  /** Settles the wait for its `ready`. */
  settle: (error?: unknown) => void;
  /** Slots of pictures on their way, by output and send number. */
  slots: Map<string, number>;
  /** The first frames of an output wait for the prebuffer; from this moment a wait is a sign of load. */
  settledAt: Map<string, number>;
}

/** Keeps one sender process running, gives it frames, and turns its reports into the outputs' figures. */
export class SenderSupervisor {
  private current: SenderProcess | null = null;
  /**
   * The launch in progress, shared by callers of ensure() so that two of them cannot start two
   * processes.
   */
  private attempt: Promise<void> | null = null;
  private pictures: PictureWriter | null = null;
  private restarts = 0;
  private restartTimer?: NodeJS.Timeout;
  private stableTimer?: NodeJS.Timeout;

  constructor(private readonly core: EngineCore) {}

  /** The engine's start: a sender that was given up earlier gets a fresh chance. */
  start(): Promise<void> {
    this.restarts = 0;
    return this.ensure();
  }

  /**
   * The process is forgotten before the wait, so frames that arrive meanwhile are refused. It is
   * marked as stopping first, so that its exit is not taken for a crash. The shared pictures are
   * closed last, after the wait for the child.
   */
  async stop(): Promise<void> {
    clearTimeout(this.restartTimer);
    clearTimeout(this.stableTimer);
    // Must be reset as well as cleared, because scheduleRestart() takes a set timer for a restart
    // already planned.
    this.restartTimer = undefined;
    const sender = this.current;
    this.forget();
    if (sender) {
      sender.stopping = true;
      await endHelper(sender.child);
    }
    for (const output of this.core.allOutputs) output.senderVideoPending = 0;
    await this.pictures?.close();
    this.pictures = null;
  }

  /** True when the frame was taken or, with two on their way already, skipped; false without a sender. */
  async sendVideo(output: NdiOutput, frame: Buffer, timecode: bigint, id: number, frameRate: number): Promise<boolean> {
    const sender = this.current;
    if (!sender?.ready) return false;
    // With two pictures on their way, a third is counted as dropped and still answered with true,
    // because a sender exists and is merely busy.
    if (output.senderVideoPending >= MAX_PENDING_VIDEO_SENDS) {
      output.droppedFrames += 1;
      return true;
    }
    // Counted before the first await, so that overlapping calls see each other and cannot all pass
    // the limit.
    output.senderVideoPending += 1;
    try {
      const data = await this.packed(output, frame);
      // The sender may have gone or been replaced while the picture was being written. The slot is
      // given back, but the pending count is left alone because the exit or stop resets it to
      // zero.
      if (this.current !== sender) {
        if (isShared(data)) this.pictures?.release(data.slot);
        return false;
      }
      this.noteFirstFrame(sender, output);
      // Recorded before the post, so that the report on this picture finds its slot under a key
      // such as "render1 42".
      if (isShared(data)) sender.slots.set(`${output.id} ${id}`, data.slot);
      this.post({
        type: 'video',
        outputId: output.id,
        id,
        frame: {
          xres: output.width,
          yres: output.height,
          ...advertisedRate(this.core, frameRate),
          fourCC: FOURCC_BGRA,
          pictureAspectRatio: output.width / output.height,
          frameFormatType: FRAME_TYPE_PROGRESSIVE,
          lineStrideBytes: output.width * 4,
          timecode: String(timecode),
          data,
        },
      });
      return true;
    } catch (error) {
      output.senderVideoPending = Math.max(0, output.senderVideoPending - 1);
      throw error;
    }
  }

  sendAudio(output: NdiOutput, frame: NdiAudioFrame, id: number): boolean {
    if (!this.current?.ready) return false;
    this.noteFirstFrame(this.current, output);
    this.post({ type: 'audio', outputId: output.id, id, frame });
    return true;
  }

  private noteFirstFrame(sender: SenderProcess, output: NdiOutput): void {
    // Only the first frame sets the moment. With a prebuffer of 100 ms, timing reports are ignored
    // for the 200 ms after it.
    if (!sender.settledAt.has(output.id)) sender.settledAt.set(output.id, clockNow() + 2 * output.senderPrebufferMs);
  }

  countReceivers(output: NdiOutput): void {
    if (this.current?.ready) this.post({ type: 'connections', outputId: output.id });
  }

  /** How a full picture travels: through memory that both processes see, in the message itself where that fails. */
  private async packed(output: NdiOutput, frame: Buffer): Promise<SharedPicture | Buffer> {
    try {
      const shared = await this.pictures?.write(frame);
      if (shared) return shared;
    } catch (error) {
      this.core.logger.warn?.('[NDI] Pictures travel in messages: shared memory is not available', error);
      // From here on pictures travel in messages, until the next launch tries to create shared
      // memory again.
      this.pictures = null;
    }
    // The conversion works on a copy, because the output's own frame is also what previews and
    // streams receive.
    return output.nativeUnpremultiply ? frame : unpremultiplyBgra(Buffer.from(frame));
  }

  private post(command: SenderCommand): void {
    postTo(this.current?.child, command);
  }

  private forget(): void {
    this.current = null;
    this.core.senderReady = false;
    this.core.senderPid = null;
  }

  private ensure(): Promise<void> {
    if (this.current?.ready) return Promise.resolve();
    this.attempt ??= this.launch().finally(() => {
      this.attempt = null;
    });
    return this.attempt;
  }

  private async launch(): Promise<void> {
    const { settings, platform, logger, allOutputs } = this.core;
    // Kept across restarts, so a new process gets the memory that already exists. A null from an
    // earlier failure is tried again.
    this.pictures ??= await this.sharedPictures();
    const child = platform.startHelper(new URL('./sender-worker.ts', import.meta.url), {
      name: 'Torva NDI Sender',
      env: { ...PICTURE_MEMORY, UV_THREADPOOL_SIZE: String(THREAD_POOL_SIZE) },
    });
    logHelperOutput(child, '[NDI sender]', logger);
    await new Promise<void>((resolve, reject) => {
      const timer = setTimeout(
        () => sender.settle(coded('Timed out while starting the NDI sender', 'NDI_SENDER_READY_TIMEOUT')),
        READY_TIMEOUT_MS,
      ).unref();
      const sender: SenderProcess = {
        child,
        ready: false,
        stopping: false,
        slots: new Map(),
        settledAt: new Map(),
        // May be called several times, for instance by ready and later by exit. A promise settles
        // once, so the later calls change nothing.
        settle: (error) => {
          clearTimeout(timer);
          if (error) reject(error);
          else resolve();
        },
      };
      // Must be set before the start message below, because post() sends to the current process.
      // It is not ready yet, so no frames can overtake that message.
      this.current = sender;
      child.on('error', (error) => sender.settle(withCode(error, 'NDI_SENDER_FORK_FAILED')));
      child.on('message', (message) => {
        // Reports from a process that is no longer the current one are ignored. The exit handler
        // has no such check, since an old process still has slots to give back.
        if (this.current === sender) this.take(sender, message as SenderReport);
      });
      child.on('exit', (code) => this.exited(sender, code));
      const outputs = Object.fromEntries(allOutputs.map(({ id, sourceName }) => [id, { sourceName }]));
      const pictures = this.pictures ? { path: this.pictures.path, slotBytes: slotBytes(allOutputs) } : undefined;
      this.post({ type: 'start', config: { modulePath: settings.ndiModuleName, outputs, pictures } });
    }).catch((error) => {
      // A stop() may have forgotten this child already, or another may have taken its place, so
      // the state is cleared only while it is still this one's.
      if (this.current?.child === child) this.forget();
      child.kill('SIGKILL');
      throw error;
    });
    this.core.emitStatus(true);
  }

  private async sharedPictures(): Promise<PictureWriter | null> {
    const outputs = this.core.allOutputs;
    try {
      return await PictureWriter.create(outputs.length * MAX_PENDING_VIDEO_SENDS, slotBytes(outputs));
    } catch (error) {
      this.core.logger.warn?.('[NDI] Pictures travel in messages: shared memory is not available', error);
      return null;
    }
  }

  private take(sender: SenderProcess, report: SenderReport): void {
    // Ready and fatal concern the whole process. Other reports must name a known output and are
    // dropped if they do not.
    if (report.type === 'ready') this.becameReady(sender, report);
    else if (report.type === 'fatal') this.failed(sender, report.error);
    else if ('outputId' in report && isOutputId(report.outputId)) {
      this.takeOutputReport(sender, this.core.outputs[report.outputId], report);
    }
  }

  private becameReady(sender: SenderProcess, report: Report<'ready'>): void {
    sender.ready = true;
    this.core.senderReady = true;
    this.core.senderPid = sender.child.pid ?? null;
    this.core.ndiVersion = report.ndiVersion ?? this.core.ndiVersion;
    // a process can be ready and crash on its first send: only time shows that it is stable
    clearTimeout(this.stableTimer);
    this.stableTimer = setTimeout(() => {
      this.restarts = 0;
    }, STABLE_MS).unref();
    for (const output of this.core.allOutputs) {
      const entry = report.outputs[output.id];
      if (!entry) continue;
      output.advertisedName = entry.advertisedName || output.sourceName;
      output.nativeUnpremultiply = entry.nativeUnpremultiply === true;
      this.core.clearOutputError(output, 'NDI_SENDER_UNAVAILABLE');
    }
    // Comes after ndiVersion is stored, because the message quotes it.
    if (report.localOnly) this.tellLocalOnly();
    // Ends the wait in launch(). The outputs have their advertised names by then, so whoever
    // awaited the start finds them filled in.
    sender.settle();
    this.core.emitStatus();
  }

  private tellLocalOnly(): void {
    this.core.diagnose({
      level: 'info',
      area: 'NDI output',
      code: 'NDI_LOCAL_ONLY',
      title: 'NDI sources are seen on this computer only',
      message: `No NDI runtime is installed. The outputs run on ${this.core.ndiVersion}.`,
      suggestion: 'Install the NDI runtime with its Node.js binding to reach vision mixers on the network.',
      details: { ndiVersion: this.core.ndiVersion },
    });
  }

  /**
   * During a launch this rejects the wait, and launch() then kills the child. After ready the
   * promise is long settled, so only the error report remains.
   */
  private failed(sender: SenderProcess, error: SerializedError): void {
    sender.settle(coded(error.message, error.code));
    this.core.reportError('sender', error);
    this.core.emitStatus();
  }

  private takeOutputReport(sender: SenderProcess, output: NdiOutput, report: SenderReport): void {
    // Sent, dropped or failed, a picture ends through one of these reports, and its slot must be
    // released or the memory would run out of places.
    if (report.type === 'video-sent' || report.type === 'video-dropped') this.videoEnded(sender, output, report.id);
    if (report.type === 'output-error' && report.kind === 'video') this.videoEnded(sender, output, report.id);
    const isTiming = report.type === 'video-queue-timing' || report.type === 'audio-queue-timing';
    // An output without a first frame has no entry, and the 0 then lets its report through.
    if (isTiming && clockNow() < (sender.settledAt.get(output.id) ?? 0)) return;
    takeOutputReport(this.core, output, report);
  }

  /** Whatever became of a picture, its place on the road is free again. */
  private videoEnded(sender: SenderProcess, output: NdiOutput, id: number): void {
    output.senderVideoPending = Math.max(0, output.senderVideoPending - 1);
    const key = `${output.id} ${id}`;
    const slot = sender.slots.get(key);
    if (slot !== undefined) this.pictures?.release(slot);
    sender.slots.delete(key);
  }

  private exited(sender: SenderProcess, code: number | null): void {
    sender.settle(coded(`NDI sender process exited before ready (code ${code})`, 'NDI_SENDER_EARLY_EXIT'));
    // No more reports will come from this process, so the slots of its unfinished pictures are
    // released here.
    for (const slot of sender.slots.values()) this.pictures?.release(slot);
    sender.slots.clear();
    // A newer process may be running already, and its readiness and pending counts must not be
    // reset by the exit of an old one.
    if (this.current === sender) {
      this.forget();
      clearTimeout(this.stableTimer);
      for (const output of this.core.allOutputs) output.senderVideoPending = 0;
    }
    if (!sender.stopping) {
      this.report(`NDI sender process exited with code ${code}`, 'NDI_SENDER_EXITED');
      // a runtime that never started is the failed start's business, not a reason to try for ever
      if (sender.ready || this.core.started) this.scheduleRestart();
    }
    this.core.emitStatus();
  }

  private scheduleRestart(): void {
    // A failed relaunch can ask twice, once from the child's exit and once from restart(). The
    // planned timer turns the second request into nothing, so the failure is counted once.
    if (this.restartTimer || this.core.stopping) return;
    this.restarts += 1;
    if (this.restarts > MAX_RESTARTS) {
      this.report('NDI sender could not be created; NDI output disabled for this session', 'NDI_SENDER_UNAVAILABLE');
      this.core.emitStatus(true);
      return;
    }
    // The waits are 1000, 2000 and 4000 ms, then 5000 ms twice, as 500 * 2 ** 4 = 8000 is cut to
    // the cap. The sixth request gives up, until start() sets the count back to 0.
    const delay = Math.min(5000, 500 * 2 ** Math.min(this.restarts, 4));
    this.restartTimer = setTimeout(() => void this.restart(), delay).unref();
  }

  private async restart(): Promise<void> {
    this.restartTimer = undefined;
    // A stop may have begun while the timer was waiting.
    if (this.core.stopping) return;
    try {
      await this.ensure();
    } catch {
      this.report('NDI sender worker restart failed', 'NDI_SENDER_RESTART_FAILED');
      this.scheduleRestart();
    }
  }

  private report(message: string, code: string): void {
    this.core.reportError('sender', serializeError(coded(message, code), code));
  }
}

/**
 * One slot must hold the largest output: 1920 by 1080 needs 8,294,400 bytes. The list must not be
 * empty, since Math.max of nothing is -Infinity.
 */
const slotBytes = (outputs: NdiOutput[]) => Math.max(...outputs.map(({ width, height }) => width * height * 4));
const coded = (message: string, code: string) => new ServiceError(message, { code });
/**
 * An error that already has a code keeps it; otherwise its message is wrapped with the given one.
 */
const withCode = (error: Error, code: string) => (codeOf(error) ? error : coded(error.message, code));
