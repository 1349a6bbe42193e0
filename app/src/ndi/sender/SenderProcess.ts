import type { ChildProcess } from 'node:child_process';
import { clockNow } from '../clock.ts';
import type { EngineCore } from '../EngineCore.ts';
import { FOURCC_BGRA, FRAME_TYPE_PROGRESSIVE, type NdiAudioFrame, type NdiVideoFrame } from '../frames.ts';
import { logHelperOutput, PICTURE_MEMORY, postTo, type Start, watchStart } from '../helpers.ts';
import type { NdiOutput } from '../outputs.ts';
import { advertisedRate } from '../pictures/frameRates.ts';
import { unpremultiplyBgra } from '../pictures/pixels.ts';
import { DEFAULT_MAX_AUDIO_DEPTH } from '../send-buffer.ts';
import type { SenderCommand, SenderReport } from './senderMessages.ts';
import { PictureWriter } from './sharedPictures.ts';

const NO_SHARED_MEMORY = '[NDI] Pictures travel in messages: shared memory is not available';
const THREAD_POOL_SIZE = 16;
/** The first frames of an output wait for the prebuffer, in a process that has yet to warm up. */
const SETTLING_MS = 2000;
export const READY_TIMEOUT_MS = 10_000;
export const MAX_PENDING_VIDEO_SENDS = 2;
const LONGEST_STANDSTILL_MS = 2000;

interface Listeners {
  report(report: SenderReport): void;
  exit(code: number | null): void;
}

const pictureName = (outputId: string, id: number) => `${outputId} ${id}`;

/** One run of the sender process, and the roads that frames take to it. */
export class SenderProcess {
  readonly child: ChildProcess;
  isReady = false;
  stopping = false;
  private readonly start: Start;
  /** From when on a wait is a sign of load, by output. */
  private readonly settledAt = new Map<string, number>();

  private readonly pending = new Map<string, Set<number>>();
  /** For how long each output has had pictures on their way, and none of any output came through. */
  private readonly standstillMs = new Map<string, number>();
  /** Blocks of sound that still lie on this side, by output. */
  private readonly unsentSound = new Map<string, number>();

  private constructor(
    private readonly core: EngineCore,
    private pictures: PictureWriter | null,
    listeners: Listeners,
  ) {
    this.child = core.platform.startHelper(new URL('../sender-worker.ts', import.meta.url), {
      name: 'Torva NDI Sender',
      env: { ...PICTURE_MEMORY, UV_THREADPOOL_SIZE: String(THREAD_POOL_SIZE) },
    });
    this.start = watchStart(this.child, { name: 'the NDI sender', code: 'NDI_SENDER', patience: READY_TIMEOUT_MS });
    logHelperOutput(this.child, '[NDI sender]', core.logger);
    this.child.on('message', (message) => listeners.report(message as SenderReport));
    this.child.on('exit', (code) => {
      this.closePictures();
      listeners.exit(code);
    });
    const outputs = Object.fromEntries(core.allOutputs.map(({ id, sourceName }) => [id, { sourceName }]));
    const modulePath = core.settings.ndiModuleName;
    this.post({ type: 'start', config: { modulePath, outputs, pictures: pictures?.layout } });
  }

  static async launch(core: EngineCore, listeners: Listeners): Promise<SenderProcess> {
    return new SenderProcess(core, await sharedPictures(core), listeners);
  }

  /** Settles when the process takes frames, fails when it never will. */
  get ready(): Promise<void> {
    return this.start.ready;
  }

  becameReady(): void {
    this.isReady = true;
    void this.pictures?.hide();
    this.start.settle();
  }

  failed(error: unknown): void {
    this.start.settle(error);
  }

  /** What was just painted goes out soon. */
  prepareVideo({ id, picture }: NdiOutput): void {
    this.pictures?.prepare(id, picture.version, picture.frame);
  }

  async sendVideo(output: NdiOutput, frame: Buffer, timecode: bigint, id: number, frameRate: number): Promise<void> {
    this.onTheWay(output).add(id);
    const data = await this.packed(output, frame, pictureName(output.id, id));
    this.noteFirstFrame(output);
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
  }

  /** How a full picture travels: through memory that both processes see, in the message itself where that fails. */
  private async packed(output: NdiOutput, frame: Buffer, name: string): Promise<NdiVideoFrame['data']> {
    try {
      if (this.pictures) return await this.pictures.send(name, output.id, output.picture.version, frame);
    } catch (error) {
      // a process that has just ended closed them itself
      if (this.pictures) this.core.logger.warn?.(NO_SHARED_MEMORY, error);
      this.closePictures();
    }
    return output.sending.nativeUnpremultiply ? frame : unpremultiplyBgra(Buffer.from(frame));
  }

  private closePictures(): void {
    void this.pictures?.close();
    this.pictures = null;
  }

  /** Whatever became of a picture, its place on the road is free again. */
  videoEnded(output: NdiOutput, id: number): void {
    this.standstillMs.clear();
    if (this.onTheWay(output).delete(id)) this.pictures?.release(pictureName(output.id, id));
  }

  /**
   * Asked with each picture that is due. It is the pictures that are counted: a clock also goes on while the computer
   * sleeps, or while this process is too busy to send any.
   */
  hangs(output: NdiOutput, frameRate: number): boolean {
    if (this.pendingVideo(output) === 0) return false;
    const waited = (this.standstillMs.get(output.id) ?? 0) + 1000 / frameRate;
    this.standstillMs.set(output.id, waited);
    return waited > LONGEST_STANDSTILL_MS;
  }

  /** How many pictures are on their way. A busy loop reads their reports late, so a full road is looked at itself. */
  pendingVideo(output: NdiOutput): number {
    const pending = this.onTheWay(output);
    if (pending.size >= MAX_PENDING_VIDEO_SENDS && this.pictures) {
      const last = this.pictures.lastSent(output.id);
      for (const id of pending) if (id <= last) this.videoEnded(output, id);
    }
    return pending.size;
  }

  private onTheWay({ id }: NdiOutput): Set<number> {
    const known = this.pending.get(id) ?? new Set();
    this.pending.set(id, known);
    return known;
  }

  /**
   * False when it isn't taken. A loop that is busy for long writes less than it says: without a limit, sound that is
   * late anyway would fill the memory, and every picture would wait behind it.
   */
  sendAudio(output: NdiOutput, frame: NdiAudioFrame, id: number): boolean {
    const unsent = () => this.unsentSound.get(output.id) ?? 0;
    if (unsent() >= DEFAULT_MAX_AUDIO_DEPTH) return false;
    this.noteFirstFrame(output);
    this.unsentSound.set(output.id, unsent() + 1);
    this.post({ type: 'audio', outputId: output.id, id, frame }, () => {
      this.unsentSound.set(output.id, unsent() - 1);
    });
    return true;
  }

  post(command: SenderCommand, written?: () => void): void {
    postTo(this.child, command, written);
  }

  private noteFirstFrame(output: NdiOutput): void {
    if (!this.settledAt.has(output.id)) this.settledAt.set(output.id, clockNow() + SETTLING_MS);
  }

  isSettled(output: NdiOutput): boolean {
    return clockNow() >= (this.settledAt.get(output.id) ?? Number.POSITIVE_INFINITY);
  }
}

async function sharedPictures({ allOutputs, logger }: EngineCore): Promise<PictureWriter | null> {
  const largest = Math.max(...allOutputs.map(({ width, height }) => width * height * 4));
  try {
    return await PictureWriter.create(
      allOutputs.map(({ id }) => id),
      largest,
    );
  } catch (error) {
    logger.warn?.(NO_SHARED_MEMORY, error);
    return null;
  }
}
