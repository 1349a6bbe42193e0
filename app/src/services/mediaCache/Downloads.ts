/*
 * Runs downloads one at a time and keeps one task per medium in a map until it is over. A task
 * goes from `prepare` through the queue to `drain`, which fetches it; `finish` or `rest` settles
 * what comes after. Steering sets `action` on the task and then cuts its signal: the transfer
 * fails, and `rest` reads the action to tell pause, stop and yield from a real failure. A cut
 * without an action, as a playout makes, only begins the transfer again with the part that is
 * here. Paused tasks leave the queue but stay in the map.
 */
import type { CopyAction, CopyStatus } from '../../../shared/mediaCopies.ts';
import { messageOf, refusal } from '../../utils/errors.ts';
import { LatestMap } from '../../utils/kept/LatestMap.ts';
import { failureText } from '../switchers/networkDiagnostics.ts';
import type { TricasterConnection } from '../switchers/TricasterConnectionService.ts';
import type { CopyStore } from './CopyStore.ts';
import { readSettings } from './cacheSettings.ts';
import { DownloadTask, type Wish } from './DownloadTask.ts';
import { removeFile } from './folder.ts';
import { Playouts } from './Playouts.ts';
import { type OpenSource, transfer } from './transfer.ts';
import { identity } from './versions.ts';

const MOST_JOBS = 1000;
const MOST_OUTCOMES = 2000;
const ACTIONS = ['pause', 'resume', 'stop', 'force'] satisfies CopyAction[];

export interface PrepareOptions {
  reload?: boolean;
  force?: boolean;
}

/** Fetches media one after the other, and lets whatever plays go first. */
export class Downloads {
  readonly playouts = new Playouts(() => {
    if (!this.running?.force) this.running?.cut();
  });
  private readonly tasks = new Map<string, DownloadTask>();
  private readonly outcomes = new LatestMap<string, CopyStatus>(MOST_OUTCOMES);
  private queue: DownloadTask[] = [];
  private running: DownloadTask | undefined;

  constructor(
    private readonly store: CopyStore,
    private readonly openSource: OpenSource,
  ) {}

  get pendingCount(): number {
    return this.queue.length + (this.running ? 1 : 0);
  }

  /** Settles when the copy is here, or never will be. Who wants what is on its way already waits for the same. */
  prepare(wish: Wish, { reload = false, force = false }: PrepareOptions = {}): Promise<void> {
    const key = identity(wish.connection, wish.mediaPath);
    const known = this.tasks.get(key);
    // Refusals are thrown at once, not given as a rejected promise, as this method isn't async.
    if (known && reload) throw refusal('This media is already downloading', 409);
    if (known) return known.job;
    // Paused tasks are still in the map and count here too.
    if (this.tasks.size >= MOST_JOBS) throw refusal('Remote media preload queue is full', 503);
    const task = new DownloadTask(key, wish, reload, force);
    this.tasks.set(key, task);
    if (reload) this.store.replaced.add(key);
    this.enqueue(task);
    return task.job;
  }

  async status(wish: Wish): Promise<CopyStatus> {
    const key = identity(wish.connection, wish.mediaPath);
    const task = this.tasks.get(key);
    if (task) return this.shown(task);
    const outcome = this.outcomes.get(key);
    // it may be from an earlier day, or have been cleared since; one that could not be fetched again is still here
    if (await this.store.findLocal(wish)) {
      // A reload that failed leaves the older copy, so the state can be `complete` and still carry
      // an error.
      return { state: 'complete', progress: 100, ...(outcome?.error && { error: outcome.error }) };
    }
    return outcome && outcome.state !== 'complete' ? outcome : { state: 'missing' };
  }

  private shown({ state, progress, force }: DownloadTask): CopyStatus {
    const isOnItsWay = state === 'queued' || state === 'downloading';
    return { state, progress, ...(isOnItsWay && !force && this.playouts.goFirst && { waitsForPlayout: true }) };
  }

  async control(wish: Wish, action: unknown): Promise<CopyStatus> {
    const wanted = ACTIONS.find((one) => one === action);
    if (!wanted) throw refusal('Invalid download action');
    const task = this.tasks.get(identity(wish.connection, wish.mediaPath));
    if (wanted === 'pause' || wanted === 'stop') await this.halt(task, wanted);
    else if (task) this.goOn(task, wanted === 'force');
    else {
      this.prepare(wish, { force: wanted === 'force' }).catch((error) => {
        console.warn('[RecordMediaCache] Download failed:', messageOf(error));
      });
    }
    return this.status(wish);
  }

  /** Nobody can steer these any more. */
  stopOutdated(connectionId: number, current: TricasterConnection | undefined): void {
    for (const task of this.tasks.values()) {
      const { connection, mediaPath } = task.wish;
      const isCurrent = current && identity(current, mediaPath) === task.key;
      // Without a current connection every task of that id is stopped, except one that is
      // committing.
      if (connection.id === connectionId && !isCurrent && !task.committing) void this.halt(task, 'stop');
    }
  }

  /** The one under way begins again where it is, after what was asked of the store before. */
  interrupt(): void {
    this.running?.cut();
  }

  private async halt(task: DownloadTask | undefined, action: 'pause' | 'stop'): Promise<void> {
    if (!task) throw refusal('This media is not downloading', 409);
    if (task.committing) throw refusal('The download is finishing; try again shortly', 409);
    task.action = action;
    task.state = action === 'pause' ? 'pausing' : 'stopping';
    // The action has to be set before the cut, because `download` judges the error that the cut
    // causes by it. One under way shows `pausing` until its transfer has ended; a queued one rests
    // at once.
    if (this.isUnderWay(task)) return task.cut();
    this.queue = this.queue.filter((other) => other !== task);
    await this.rest(task, undefined);
  }

  private isUnderWay = (task: DownloadTask): boolean => task === this.running || task.isWaiting;

  private goOn(task: DownloadTask, force: boolean): void {
    // Read before `force` is set, which would make it false.
    const isHeldBack = !task.force && this.playouts.goFirst;
    task.action = undefined;
    task.force ||= force;
    if (this.isUnderWay(task)) {
      task.state = 'downloading';
      if (force && isHeldBack) task.cut(); // it waits for a playout, and needn't any more
    } else {
      // A paused task is in no queue, and a queued one must not be in it twice. Resuming a queued
      // one without force therefore moves it to the end.
      this.queue = this.queue.filter((other) => other !== task);
      this.enqueue(task);
    }
  }

  private enqueue(task: DownloadTask): void {
    task.state = 'queued';
    if (task.force) {
      this.queue.unshift(task);
      this.yieldRunning();
    } else this.queue.push(task);
    // `drain` sets `running` before its first await, so two wishes in a row can't start two loops.
    if (!this.running) void this.drain();
  }

  private yieldRunning(): void {
    const { running } = this;
    if (!running || running.force || running.action || running.committing) return;
    running.action = 'yield';
    running.cut();
  }

  private async drain(): Promise<void> {
    for (let task = this.queue.shift(); task; task = this.queue.shift()) {
      this.running = task;
      // `next` may be called twice, by `onWait` and at the end of the fetch; the second call finds
      // the promise settled and does nothing.
      await new Promise<void>((next) => {
        void this.fetch(task!, next).then(next);
      });
      this.running = undefined;
    }
  }

  /** The next one begins when this one is over, or has only to wait. */
  private async fetch(task: DownloadTask, next: () => void): Promise<void> {
    task.state = 'downloading';
    const onWait = () => {
      task.isWaiting = true;
      next();
    };
    // Wrapped in an object, so that even a falsy error counts as a failure.
    const failure = await this.download(task, onWait).then(
      () => null,
      (error: unknown) => ({ error }),
    );
    task.isWaiting = false;
    if (failure) return this.rest(task, failure.error);
    this.finish(task, { state: 'complete', progress: 100 });
    task.settle.resolve();
  }

  private async download(task: DownloadTask, onWait: () => void): Promise<void> {
    if (!task.reload && !task.partial && (await this.isHereForVpn(task.wish))) return;
    for (;;) {
      const signal = task.begin();
      if (!task.force && !task.action) await this.playouts.over(signal);
      try {
        // `over` also returns when its signal is cut, and a pause during the VPN check comes
        // before `begin` makes this signal. In both cases only the action tells that no transfer
        // may start.
        if (task.action) throw new Error('Download interrupted');
        await this.store.withMaintenance(() => {}); // what was asked of it before
        return await transfer(this.store, this.openSource, task, { signal, onWait });
      } catch (error) {
        // A cut with an action goes on to `rest`, and an error without a cut is a real failure.
        // What remains is a playout or an interrupt: the next round gets a new signal and, unless
        // forced, waits until nothing plays.
        if (task.action || !signal.aborted) throw error;
      }
    }
  }

  /** Without a way to the source, what is here is as current as can be. */
  private async isHereForVpn(wish: Wish): Promise<boolean> {
    const { vpnMode } = await readSettings(this.store.root);
    const copy = vpnMode ? await this.store.acquireLocal(wish) : null;
    copy?.release();
    return copy !== null;
  }

  /** What becomes of a task that was held up: it waits with the part that is here, or it is over. */
  private async rest(task: DownloadTask, error: unknown): Promise<void> {
    const { action } = task;
    if (action === 'pause') {
      task.state = 'paused';
      return;
    }
    // The task stays in the map with its part, so its job remains open while the forced one goes
    // first.
    if (action === 'yield') {
      task.action = undefined;
      task.state = 'queued';
      this.queue.push(task);
      return;
    }
    // Out of the map before the part is removed, so that a new wish in the meantime gets a task of
    // its own; the outcome is also there before the job rejects.
    this.finish(task, action ? { state: 'stopped' } : { state: 'failed', error: failureText(error) });
    if (task.partial) await removeFile(task.partial.file).catch(() => {}); // the next start tries again
    task.settle.reject(action ? refusal('Download stopped', 409) : error);
  }

  private finish(task: DownloadTask, outcome: CopyStatus): void {
    this.tasks.delete(task.key);
    this.store.replaced.delete(task.key);
    this.outcomes.set(task.key, outcome);
  }
}
