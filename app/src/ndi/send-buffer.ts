/**
 * Queues asynchronous sends by output and gives back a promise of the result or of a Dropped note.
 * enqueue files an entry under its kind and wakes schedule, which holds a new output back for the
 * prebuffer and then starts pump; pump empties the line entry by entry through run. The state
 * lives in one Line for each output, so outputs don't wait for one another. drain waits for the
 * busy lines to run empty, while clear gives up what still waits.
 */
export const DEFAULT_SEND_PREBUFFER_MS = 100;
export const DEFAULT_MAX_SEND_DEPTH = 4;
export const DEFAULT_MAX_AUDIO_DEPTH = 32;

export type SendKind = 'control' | 'audio' | 'video';
export interface SendTiming {
  queueWaitMs: number;
  taskDurationMs: number;
}
export interface Dropped {
  dropped: true;
  stale?: true;
  cleared?: true;
  depth?: number;
  peakDepth?: number;
}

interface Entry {
  task: () => Promise<unknown>;
  resolve: (value: unknown) => void;
  reject: (error: unknown) => void;
  enqueuedAt: number;
  onTiming?: (timing: SendTiming) => void;
}

interface Line {
  control: Entry[];
  audio: Entry[];
  video: Entry[];
  running: boolean;
  /** Only the first sends of an output wait for the prebuffer. */
  open: boolean;
  gate?: NodeJS.Timeout;
  depth: number;
  peakDepth: number;
  drained: (() => void)[];
}

/**
 * Runs the sends of each output one after another: native senders don't survive two at once. Sound goes
 * ahead of the picture: a gap is heard, while a late picture is simply replaced by the next.
 */
export class SerializedSendBuffer {
  readonly prebufferMs: number;
  private readonly limits: Record<SendKind, number>;
  private readonly lines = new Map<string, Line>();

  constructor({
    prebufferMs = DEFAULT_SEND_PREBUFFER_MS,
    maxDepth = DEFAULT_MAX_SEND_DEPTH,
    maxAudioDepth = DEFAULT_MAX_AUDIO_DEPTH,
  } = {}) {
    this.prebufferMs = Math.max(0, prebufferMs);
    const depth = Math.max(1, maxDepth);
    this.limits = { control: depth, video: depth, audio: Math.max(depth, maxAudioDepth) };
  }

  enqueue<T>(
    outputId: string,
    kind: SendKind,
    task: () => Promise<T>,
    onTiming?: (timing: SendTiming) => void,
  ): Promise<T | Dropped> {
    const line = this.line(outputId);
    const queue = line[kind];
    // Only waiting entries count here, since pump takes one out before it runs. With the default
    // of 4, a fifth waiting video pushes out the oldest: one running and four waiting make a depth
    // of 5, the stale one is resolved at 4, and the new one brings it back to 5. Control and audio
    // refuse the newcomer instead.
    if (queue.length >= this.limits[kind]) {
      if (kind !== 'video') return Promise.resolve(this.refusal(line));
      line.depth -= 1;
      queue.shift()?.resolve({ ...this.refusal(line), stale: true });
    }
    return new Promise((resolve, reject) => {
      queue.push({ task, resolve: resolve as Entry['resolve'], reject, enqueuedAt: performance.now(), onTiming });
      line.depth += 1;
      line.peakDepth = Math.max(line.peakDepth, line.depth);
      this.schedule(line);
    });
  }

  depth(outputId: string): number {
    return this.lines.get(outputId)?.depth ?? 0;
  }

  peakDepth(outputId: string): number {
    return this.lines.get(outputId)?.peakDepth ?? 0;
  }

  async drain(): Promise<void> {
    const busy = [...this.lines.values()].filter((line) => line.running || line.depth > 0);
    await Promise.all(busy.map((line) => new Promise<void>((resolve) => line.drained.push(resolve))));
  }

  clear(): void {
    for (const line of this.lines.values()) {
      clearTimeout(line.gate);
      for (const entry of [line.control, line.audio, line.video].flatMap((queue) => queue.splice(0))) {
        entry.resolve({ dropped: true, cleared: true });
      }
      // With the timer gone, no pump might come to release those who wait in drain.
      release(line);
    }
    this.lines.clear();
  }

  private line(outputId: string): Line {
    let line = this.lines.get(outputId);
    if (!line) {
      const open = this.prebufferMs === 0;
      line = { control: [], audio: [], video: [], running: false, open, depth: 0, peakDepth: 0, drained: [] };
      this.lines.set(outputId, line);
    }
    return line;
  }

  private refusal(line: Line): Dropped {
    return { dropped: true, depth: line.depth, peakDepth: line.peakDepth };
  }

  private schedule(line: Line): void {
    if (line.running) return;
    // Set before the timer too, so that sends arriving during the prebuffer start neither a second
    // timer nor a second pump.
    line.running = true;
    if (line.open) {
      void this.pump(line);
      return;
    }
    line.gate = setTimeout(() => {
      line.open = true;
      void this.pump(line);
    }, this.prebufferMs);
  }

  private async pump(line: Line): Promise<void> {
    for (;;) {
      // Chosen anew for each entry: sound that arrives while a picture is being sent goes before
      // the pictures already waiting.
      const entry = line.control.shift() ?? line.audio.shift() ?? line.video.shift();
      if (!entry) break;
      await run(entry);
      line.depth = Math.max(0, line.depth - 1);
    }
    // No await lies between finding the queues empty and this line, so no entry can slip in and be
    // left without a pump.
    line.running = false;
    release(line);
  }
}

async function run(entry: Entry): Promise<void> {
  const started = performance.now();
  try {
    entry.resolve(await entry.task());
  } catch (error) {
    entry.reject(error);
  }
  try {
    entry.onTiming?.({
      queueWaitMs: Math.max(0, started - entry.enqueuedAt),
      taskDurationMs: Math.max(0, performance.now() - started),
    });
  } catch {
    // a failed report never stops the sends
  }
}

function release(line: Line): void {
  for (const resolve of line.drained.splice(0)) resolve();
}
