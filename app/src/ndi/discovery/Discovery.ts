/*
 * Keeps the core's source list in step with a finder process and answers questions about it. A
 * loop asks for a refresh about once a second; the refresh makes sure that a finder is there,
 * posts the request and then watches the core, while the reports come in separately as messages
 * and are written there. Launch and refresh are each held as one shared promise, so overlapping
 * callers wait for the same one. A finder that exits is replaced by the restart timer or by the
 * loop, whichever comes first.
 */
import type { ChildProcess } from 'node:child_process';
import { setTimeout as pause } from 'node:timers/promises';
import type { NdiSource } from '../../../shared/outputs.ts';
import { coded, type SerializedError, serializeError } from '../../utils/errors.ts';
import type { EngineCore } from '../EngineCore.ts';
import { endHelper, logHelperOutput, postTo, type Start, watchStart } from '../helpers.ts';
import { isOutputId } from '../outputIds.ts';
import { wholeNumber } from '../settings.ts';
import type { FinderCommand, FinderReport } from './finderMessages.ts';
import { sanitizeSource, sourceList, sourceNamed } from './sources.ts';

const READY_TIMEOUT_MS = 10_000;
const REFRESH_EVERY_MS = 1000;
const RESTART_MS = 1000;
const LOOK_MS = 50;
const STOP_MS = 250;

interface Finder extends Start {
  child: ChildProcess;
  isReady: boolean;
}

const now = () => new Date().toISOString();

/**
 * An engine that is still starting passes too, not only one that has started.
 */
export function assertRunning({ started, starting }: EngineCore): void {
  if (started || starting) return;
  throw coded('NDI service must be started before using discovery or receivers', 'NDI_NOT_STARTED');
}

/** Keeps the list of NDI sources on the network, through a finder process that may crash and come back. */
export class Discovery {
  /**
   * Set as soon as the child exists, before it can be used, so isReady has to be asked as well.
   * Comparing with it tells the present child from one that was let go.
   */
  private finder: Finder | null = null;
  private launching: Promise<Finder> | null = null;
  private refreshing: Promise<NdiSource[]> | null = null;
  private loop: Promise<void> | null = null;
  private running = false;
  private restartTimer?: NodeJS.Timeout;

  constructor(private readonly core: EngineCore) {}

  listSources(): NdiSource[] {
    // The core's list keeps the engine's own outputs, since getOutputSource looks them up there;
    // they are taken out only here. The copies keep callers from changing the core's entries.
    const own = new Set(this.core.allOutputs.map(({ sending }) => sending.advertisedName));
    return this.core.sources.filter(({ name }) => !own.has(name)).map((source) => ({ ...source }));
  }

  /** The source that one of the engine's own outputs is seen as. */
  getOutputSource(outputId: unknown): NdiSource | null {
    const id = String(outputId);
    if (!isOutputId(id)) return null;
    const name = this.core.outputs[id].sending.advertisedName ?? this.core.outputs[id].sourceName;
    const source = sourceNamed(this.core.sources, name);
    return source ? { ...source } : null;
  }

  /** The source that a live input means; the engine's own outputs are refused. */
  resolve(requested: unknown): NdiSource {
    const source = sanitizeSource(requested);
    if (this.core.allOutputs.some(({ sending }) => sending.advertisedName === source.name)) {
      throw coded('A Torva NDI output cannot be selected as its own live input', 'NDI_FEEDBACK_LOOP_BLOCKED');
    }
    // A source with an address needs no lookup. Otherwise the exact name wins over one that
    // differs only in case, and a name not seen yet is returned as it came.
    if (source.urlAddress) return source;
    const name = source.name.toLocaleLowerCase();
    const known =
      this.core.sources.find((candidate) => candidate.name === source.name) ??
      this.core.sources.find((candidate) => candidate.name.toLocaleLowerCase() === name);
    return { ...(known ?? source) };
  }

  start(): void {
    if (this.running) return;
    this.running = true;
    this.loop = this.refreshForever();
  }

  async stop(): Promise<void> {
    this.running = false;
    clearTimeout(this.restartTimer);
    this.restartTimer = undefined;
    // The refresh awaited next may itself be waiting for this finder to get ready, so it is killed
    // instead of being asked to end.
    if (this.finder && !this.finder.isReady) this.finder.child.kill('SIGKILL');
    await this.refreshing?.catch(() => {});
    await this.loop;
    // Read only after the loop has ended, because a launch under way could still have changed it.
    const finder = this.finder;
    this.finder = null;
    if (finder) await endHelper(finder.child, STOP_MS);
    this.core.discovery.state = 'idle';
  }

  /** Asks for a fresh list. Callers at the same time share one answer. */
  async refresh(timeout: unknown): Promise<NdiSource[]> {
    assertRunning(this.core);
    const given = typeof timeout === 'object' && timeout ? (timeout as { timeoutMs?: unknown }).timeoutMs : timeout;
    // Whoever joins a running refresh also shares its time limit: asking for 5000 ms during the
    // loop's look of 1000 ms ends with that look.
    this.refreshing ??= this.look(wholeNumber(given, 0, 30_000, REFRESH_EVERY_MS)).finally(() => {
      this.refreshing = null;
    });
    return this.refreshing;
  }

  private async look(timeoutMs: number): Promise<NdiSource[]> {
    const { child } = await this.ensureFinder();
    postTo<FinderCommand>(child, { type: 'refresh' });
    const until = performance.now() + timeoutMs;
    // A list that already has entries settles after the first pause of at most 50 ms; an empty one
    // is watched until the time is over.
    const isSettled = () => this.core.sources.length > 0 || this.core.discovery.state === 'error';
    while (performance.now() < until && !this.core.stopping) {
      await pause(Math.min(LOOK_MS, timeoutMs));
      if (isSettled()) break;
    }
    // An error reported during the wait stays visible instead of being covered by 'active'.
    this.changeState({ state: this.core.discovery.state === 'error' ? 'error' : 'active', lastRefreshAt: now() });
    return this.listSources();
  }

  private async refreshForever(): Promise<void> {
    while (this.running) {
      const next = performance.now() + REFRESH_EVERY_MS;
      try {
        await this.refresh(REFRESH_EVERY_MS);
      } catch (error) {
        // Stopping can make the refresh fail by killing the finder; that is no error to report.
        if (!this.running) return;
        this.failed(serializeError(error, 'NDI_DISCOVERY_FAILED'));
      }
      // Counted from before the refresh: one that took 300 ms is followed by a wait of about 700
      // ms. The short steps let stop() end the loop quickly.
      while (this.running && performance.now() < next) await pause(LOOK_MS, undefined, { ref: false });
    }
  }

  private ensureFinder(): Promise<Finder> {
    if (this.finder?.isReady) return Promise.resolve(this.finder);
    // Until the child is ready a second caller would start another one, so both get the same
    // launch.
    this.launching ??= this.launch().finally(() => {
      this.launching = null;
    });
    return this.launching;
  }

  private async launch(): Promise<Finder> {
    this.changeState({ state: 'starting', lastError: null });
    try {
      const finder = await this.startProcess();
      this.changeState({ state: 'active', lastError: null });
      return finder;
    } catch (error) {
      this.changeState({ state: 'error', lastError: serializeError(error, 'NDI_DISCOVERY_START_FAILED') });
      throw error;
    }
  }

  private async startProcess(): Promise<Finder> {
    const child = this.core.platform.startHelper(new URL('./finder-worker.ts', import.meta.url), {
      name: 'Torva NDI Finder',
    });
    logHelperOutput(child, '[NDI finder]', this.core.logger);
    const start = watchStart(child, {
      name: 'NDI discovery',
      code: 'NDI_DISCOVERY',
      patience: READY_TIMEOUT_MS,
    });
    const finder: Finder = { ...start, child, isReady: false };
    // Must be set before the wait for ready, as the message listener drops reports of any finder
    // but this one.
    this.finder = finder;
    child.on('message', (message) => {
      if (this.finder === finder) this.take(finder, message as FinderReport);
    });
    child.on('exit', (code) => this.exited(finder, code));
    const config = { modulePath: this.core.settings.ndiModuleName, timeoutMs: REFRESH_EVERY_MS };
    postTo<FinderCommand>(child, { type: 'start', config });
    try {
      await finder.ready;
      return finder;
    } catch (error) {
      if (this.finder === finder) this.finder = null;
      child.kill('SIGKILL');
      throw error;
    }
  }

  private take(finder: Finder, report: FinderReport): void {
    // The list is stored before settle(), so whoever waited for the finder already finds its
    // sources in the core.
    if (report.type === 'ready' || report.type === 'sources') {
      if (report.type === 'ready') finder.isReady = true;
      this.updateSources(report.sources);
      const refreshed = report.type === 'sources' ? { lastRefreshAt: now() } : {};
      this.changeState({ state: 'active', lastError: null, ...refreshed });
      if (report.type === 'ready') finder.settle();
    } else if (report.type === 'error' || report.type === 'fatal') {
      // Only 'fatal' also fails a start that is being waited for; after a plain 'error' the finder
      // stays in use.
      if (report.type === 'fatal') finder.settle(coded(report.error.message, report.error.code));
      this.failed(report.error);
    }
  }

  private exited(finder: Finder, code: number | null): void {
    // A finder that was ready and has been let go ended on purpose, so its exit is ignored. One
    // that never got ready still leads to a restart.
    if (this.finder === finder) this.finder = null;
    else if (finder.isReady) return;
    if (!this.running || this.core.stopping) return;
    const error = coded(`NDI discovery process exited with code ${code}`, 'NDI_DISCOVERY_EXITED');
    // An error already noted says more than the exit code, so it is kept.
    this.failed(this.core.discovery.lastError ?? serializeError(error, 'NDI_DISCOVERY_EXITED'));
    this.scheduleRestart();
  }

  private scheduleRestart(): void {
    if (this.restartTimer) return;
    this.restartTimer = setTimeout(() => {
      this.restartTimer = undefined;
      // a launch that fails is tried again by the loop's next refresh
      if (this.running) this.ensureFinder().catch(() => {});
    }, RESTART_MS).unref();
  }

  private updateSources(reported: unknown): void {
    const sources = sourceList(reported);
    // Works as a comparison because sourceList sorts and removes duplicates: the same sources
    // reported in another order count as unchanged.
    if (JSON.stringify(sources) === JSON.stringify(this.core.sources)) return;
    this.core.sources = sources;
    this.core.discovery.lastChangeAt = now();
    this.core.emit('sources', this.listSources());
    this.core.emitStatus();
  }

  private failed(error: SerializedError): void {
    this.core.discovery.state = 'error';
    this.core.discovery.lastError = error;
    this.core.reportError('discovery', error);
    this.core.emitStatus();
  }

  private changeState(change: Partial<EngineCore['discovery']>): void {
    Object.assign(this.core.discovery, change);
    this.core.emitStatus();
  }
}
