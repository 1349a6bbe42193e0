/*
 * Starts the sender process, feeds it frames and starts it again when it hangs or ends. ensure and
 * launch make one process current; its ready report opens the way for frames, and later reports go
 * through take to the outputs. Reports of a process that is no longer current are ignored, so a
 * replaced one can end late without disturbing its successor. A lost process passes through forget
 * and scheduleRestart, whose pauses grow with restarts until one has stayed ready for STABLE_MS.
 */
import { coded, type SerializedError, serializeError } from '../../utils/errors.ts';
import type { EngineCore } from '../EngineCore.ts';
import type { NdiAudioFrame } from '../frames.ts';
import { endHelper } from '../helpers.ts';
import { isOutputId } from '../outputIds.ts';
import type { NdiOutput } from '../outputs.ts';
import { sendFrameRate } from '../pictures/frameRates.ts';
import { MAX_PENDING_VIDEO_SENDS, SenderProcess } from './SenderProcess.ts';
import type { SenderReport } from './senderMessages.ts';
import { takeOutputReport } from './senderReports.ts';

const STABLE_MS = 15_000;
/** After so many in a row something must be in its way. */
const MANY_RESTARTS = 5;
const FIRST_PAUSE_MS = 1000;
const LONGEST_PAUSE_MS = 30_000;

type Ready = Extract<SenderReport, { type: 'ready' }>;

/** Keeps one sender process running, gives it frames, and turns its reports into the outputs' figures. */
export class SenderSupervisor {
  private current: SenderProcess | null = null;
  private attempt: Promise<void> | null = null;
  private restarts = 0;
  private restartTimer?: NodeJS.Timeout;
  private stableTimer?: NodeJS.Timeout;

  constructor(private readonly core: EngineCore) {
    for (const output of core.allOutputs) core.feeds.subscribePreview(output.id, () => this.prepareVideo(output));
  }

  /** The engine's start: whatever failed earlier, it begins anew. */
  start(): Promise<void> {
    this.restarts = 0;
    return this.ensure();
  }

  /** Whoever needs the outputs again may have mended what was in the sender's way. */
  async hurry(): Promise<void> {
    // Up to five restarts the pause is still below its longest, so the waiting timer is left to do
    // its work. From the sixth on it is cancelled and the attempt made now, with the count back at
    // 0.
    if (this.restarts <= MANY_RESTARTS) return;
    clearTimeout(this.restartTimer);
    this.restarts = 0;
    await this.restart();
  }

  async stop(): Promise<void> {
    clearTimeout(this.restartTimer);
    this.restartTimer = undefined;
    const sender = this.current;
    // Let go before it is asked to end, so that its last reports are ignored; the stopping flag
    // then keeps exited from restarting it.
    this.forget();
    if (!sender) return;
    sender.stopping = true;
    await endHelper(sender.child);
  }

  /** Copied at once, a picture waits for nothing when it is due. Where fewer go out than are painted, most would be copied in vain. */
  private prepareVideo(output: NdiOutput): void {
    if (!this.current?.isReady || sendFrameRate(this.core, output) < output.pace.paintRate) return;
    this.current.prepareVideo(output);
  }

  /** True when the frame was taken or, with two on their way already, skipped; false without a sender. */
  async sendVideo(output: NdiOutput, frame: Buffer, timecode: bigint, id: number, frameRate: number): Promise<boolean> {
    const sender = this.current;
    if (!sender?.isReady) return false;
    // Each call adds the time of one picture, so it is asked once for each picture due, before the
    // limit below can return early. At 25 a second that is 40 ms: fifty calls make 2000 ms, and
    // the fifty-first goes over the limit.
    if (sender.hangs(output, frameRate)) {
      this.replace(sender);
      return false;
    }
    if (sender.pendingVideo(output) >= MAX_PENDING_VIDEO_SENDS) {
      output.sending.dropPicture();
      return true;
    }
    try {
      await sender.sendVideo(output, frame, timecode, id, frameRate);
    } catch (error) {
      // Without this the id would keep its place on the road, and two such failures could look
      // like a full one.
      sender.videoEnded(output, id);
      throw error;
    }
    // The sender may have been replaced while the picture was copied. forget has then interrupted
    // the output, and a count from the old process must not follow.
    if (this.current !== sender) return false;
    output.sending.countOnTheWay(sender.pendingVideo(output));
    return true;
  }

  sendAudio(output: NdiOutput, frame: NdiAudioFrame, id: number): boolean {
    if (!this.current?.isReady) return false;
    // Refused on this side, the sound never reaches the worker, so its drop is fed in as if
    // reported from there. The answer stays true because a sender exists.
    if (!this.current.sendAudio(output, frame, id)) {
      takeOutputReport(this.core, output, { type: 'audio-dropped', outputId: output.id, id, ...output.sending.queue });
    }
    return true;
  }

  countReceivers(output: NdiOutput): void {
    if (this.current?.isReady) this.current.post({ type: 'connections', outputId: output.id });
  }

  private forget(): void {
    clearTimeout(this.stableTimer);
    this.current = null;
    this.core.senderReady = false;
    this.core.senderPid = null;
    for (const { sending } of this.core.allOutputs) sending.interrupt();
  }

  private ensure(): Promise<void> {
    if (this.current?.isReady) return Promise.resolve();
    // Callers who come during a launch share its promise instead of starting a second process.
    // Cleared at the end, it lets a failed launch be tried again.
    this.attempt ??= this.launch().finally(() => {
      this.attempt = null;
    });
    return this.attempt;
  }

  private async launch(): Promise<void> {
    const sender: SenderProcess = await SenderProcess.launch(this.core, {
      report: (report) => {
        if (this.current === sender) this.take(sender, report);
      },
      exit: (code) => this.exited(sender, code),
    });
    this.current = sender;
    try {
      await sender.ready;
    } catch (error) {
      // An exit or a stop may have let go of it already, and another process may be current by
      // now. The kill keeps one that was too slow from lingering.
      if (this.current === sender) this.forget();
      sender.child.kill('SIGKILL');
      throw error;
    }
    this.core.emitStatus(true);
  }

  private take(sender: SenderProcess, report: SenderReport): void {
    if (report.type === 'ready') this.becameReady(sender, report);
    else if (report.type === 'fatal') this.failed(sender, report.error);
    else if ('outputId' in report && isOutputId(report.outputId)) {
      this.takeOutputReport(sender, this.core.outputs[report.outputId], report);
    }
  }

  private becameReady(sender: SenderProcess, report: Ready): void {
    this.core.senderReady = true;
    this.core.senderPid = sender.child.pid ?? null;
    this.core.ndiVersion = report.ndiVersion ?? this.core.ndiVersion;
    // a process can be ready and crash on its first send: only time shows that it is stable
    clearTimeout(this.stableTimer);
    // forget cancels this timer, so a crash after ten seconds leaves the count as it was and the
    // next pause is longer.
    this.stableTimer = setTimeout(() => {
      this.restarts = 0;
    }, STABLE_MS).unref();
    for (const output of this.core.allOutputs) {
      const entry = report.outputs[output.id];
      if (!entry) continue;
      output.sending.begin(entry, output.sourceName);
      this.core.clearOutputError(output, 'NDI_SENDER_UNAVAILABLE');
    }
    if (report.localOnly) this.tellLocalOnly();
    // This sets isReady and settles the launch. Frames may flow from then on, so the outputs must
    // have begun before.
    sender.becameReady();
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

  private failed(sender: SenderProcess, error: SerializedError): void {
    sender.failed(coded(error.message, error.code));
    this.core.reportError('sender', error);
    this.core.emitStatus();
  }

  private takeOutputReport(sender: SenderProcess, output: NdiOutput, report: SenderReport): void {
    const endsVideo =
      report.type === 'video-sent' ||
      report.type === 'video-dropped' ||
      (report.type === 'output-error' && report.kind === 'video');
    if (endsVideo) {
      sender.videoEnded(output, report.id);
      output.sending.countOnTheWay(sender.pendingVideo(output));
    }
    const isTiming = report.type === 'video-queue-timing' || report.type === 'audio-queue-timing';
    if (isTiming && !sender.isSettled(output)) return;
    takeOutputReport(this.core, output, report);
  }

  /** One that hangs may not even end, so nothing waits for that. */
  private replace(sender: SenderProcess): void {
    // Set before the kill, so that the exit, whenever it comes, neither reports an error nor
    // schedules a second restart.
    sender.stopping = true;
    sender.child.kill('SIGKILL');
    this.forget();
    this.report('The NDI sender process stood still and is replaced', 'NDI_SENDER_HUNG');
    this.scheduleRestart();
    this.core.emitStatus(true);
  }

  private exited(sender: SenderProcess, code: number | null): void {
    if (this.current === sender) this.forget();
    if (!sender.stopping && !this.core.stopping) {
      this.report(`NDI sender process exited with code ${code}`, 'NDI_SENDER_EXITED');
      // one that never got ready is the business of whoever tried to start it
      if (sender.isReady) this.scheduleRestart();
    }
    this.core.emitStatus();
  }

  private scheduleRestart(): void {
    if (this.restartTimer || this.core.stopping) return;
    // Worked out before the count goes up: the pauses run 1, 2, 4, 8 and 16 seconds, then 32 is
    // capped to 30. The sixth in a row also reports the sender as unavailable, just once, as later
    // counts no longer equal 6.
    const pause = Math.min(LONGEST_PAUSE_MS, FIRST_PAUSE_MS * 2 ** this.restarts);
    this.restarts += 1;
    this.restartTimer = setTimeout(() => void this.restart(), pause).unref();
    if (this.restarts !== MANY_RESTARTS + 1) return;
    const words = 'The NDI sender process keeps ending. It is started again every half minute';
    this.report(words, 'NDI_SENDER_UNAVAILABLE');
  }

  private async restart(): Promise<void> {
    // Emptied first, or scheduleRestart in the catch below would take this finished timer for a
    // waiting one and do nothing.
    this.restartTimer = undefined;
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
