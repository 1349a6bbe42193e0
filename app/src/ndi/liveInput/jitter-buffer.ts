/*
 * Keeps received pictures in a short queue and decides when one may leave it. pop gives nothing
 * until targetFrames are held, then one picture per call until the queue is empty; that gap is
 * told to the AdaptiveBufferTarget, whose targetMs sets how many pictures the next start waits
 * for. While pictures flow, each pop also lets the target shrink again. Times are in milliseconds
 * and must come from one clock, for they are subtracted from each other.
 */
import { BUFFER_MODES, type BufferMode } from '../../../shared/bufferModes.ts';
import { asText } from '../../utils/looseValues.ts';
import { clockNow } from '../clock.ts';

export function normalizeBufferMode(value: unknown): BufferMode {
  const name = (asText(value) || 'balanced').trim().toLowerCase();
  // hasOwn keeps out inherited names such as 'constructor', which a plain lookup would find.
  return Object.hasOwn(BUFFER_MODES, name) ? (name as BufferMode) : 'balanced';
}

const STEPS_MS = [125, 150, 200, 250];
const STEP_DOWN_MS = 25;
const RECENT_MS = 5000;
const CALM_MS = 30_000;
const BETWEEN_STEPS_MS = 10_000;

interface TargetOptions {
  mode?: unknown;
  adaptive?: boolean;
  maxMs?: number;
}

/** How much to hold back: more after repeated gaps, and slowly less again while there are none. */
export class AdaptiveBufferTarget {
  readonly mode: BufferMode;
  readonly baseMs: number;
  readonly adaptive: boolean;
  readonly maxMs: number;
  targetMs: number;
  lastUnderrunAt = 0;
  lastDecreaseAt: number;
  recentUnderruns: number[] = [];

  constructor({ mode, adaptive, maxMs }: TargetOptions = {}, now = clockNow()) {
    this.mode = normalizeBufferMode(mode);
    this.baseMs = BUFFER_MODES[this.mode];
    this.adaptive = adaptive !== false;
    // A limit below the mode's own delay is raised to it; none or 0 means that of the maximum
    // mode.
    this.maxMs = Math.max(this.baseMs, maxMs || BUFFER_MODES.maximum);
    this.targetMs = this.baseMs;
    this.lastDecreaseAt = now;
  }

  underrun(now = clockNow()): number {
    this.lastUnderrunAt = now;
    this.recentUnderruns = [...this.recentUnderruns, now].filter((at) => now - at <= RECENT_MS);
    if (!this.adaptive || this.recentUnderruns.length < 2) return this.targetMs;
    // From 50 the first rise goes straight to 125, as there is no smaller step. Where no step is
    // left the target stays.
    const next = STEPS_MS.find((step) => step > this.targetMs) ?? this.targetMs;
    this.targetMs = Math.min(next, this.maxMs);
    this.recentUnderruns = [];
    // A rise also restarts the wait for the next step down.
    this.lastDecreaseAt = now;
    return this.targetMs;
  }

  stable(now = clockNow()): number {
    const isCalm = now - this.lastUnderrunAt >= CALM_MS && now - this.lastDecreaseAt >= BETWEEN_STEPS_MS;
    if (!this.adaptive || this.targetMs <= this.baseMs || !isCalm) return this.targetMs;
    this.targetMs = Math.max(this.baseMs, this.targetMs - STEP_DOWN_MS);
    this.lastDecreaseAt = now;
    return this.targetMs;
  }
}

export interface VideoJitterBufferOptions extends TargetOptions {
  frameRate?: number;
  maxFrames?: number;
}

export interface HeldFrame<Frame> {
  frame: Frame;
  receivedAt: number;
}

/** Holds a few pictures back, so that they are shown evenly though they arrive unevenly. */
export class VideoJitterBuffer<Frame> {
  readonly clock: AdaptiveBufferTarget;
  readonly maxFrames: number;
  readonly queue: HeldFrame<Frame>[] = [];
  frameRate: number;
  /** Pictures are being shown; a gap ends that until enough are held again. */
  started = false;
  droppedFrames = 0;
  underruns = 0;
  receivedFrames = 0;
  displayedFrames = 0;

  constructor(options: VideoJitterBufferOptions = {}, now = clockNow()) {
    this.clock = new AdaptiveBufferTarget(options, now);
    this.frameRate = Math.max(1, options.frameRate || 30);
    this.maxFrames = Math.min(5, Math.max(2, options.maxFrames || 5));
  }

  setFrameRate(value: number): void {
    // A rate of 0 or NaN keeps the previous one: Presentation divides by it.
    if (Number.isFinite(value) && value > 0) this.frameRate = value;
  }

  targetFrames(): number {
    // 100 ms at 30 pictures a second are 3; 250 ms would be 8 and are cut to maxFrames.
    const frames = Math.ceil((this.clock.targetMs * this.frameRate) / 1000);
    return Math.min(this.maxFrames, Math.max(2, frames));
  }

  push(frame: Frame, receivedAt = clockNow()): void {
    this.receivedFrames += 1;
    this.queue.push({ frame, receivedAt });
    this.dropAbove(this.maxFrames);
  }

  pop(now = clockNow()): HeldFrame<Frame> | undefined {
    if (!this.started && this.queue.length < this.targetFrames()) return undefined;
    this.started = this.queue.length > 0;
    // Counted once for each gap: with started now false, further calls return above until enough
    // are held.
    if (!this.started) {
      this.underruns += 1;
      this.clock.underrun(now);
      return undefined;
    }
    this.clock.stable(now);
    // After stable, as that may have lowered the target. The oldest go, so a backlog doesn't stay
    // as delay.
    this.dropAbove(this.targetFrames());
    this.displayedFrames += 1;
    return this.queue.shift();
  }

  stats(now = clockNow()) {
    const [oldest] = this.queue;
    return {
      targetBufferMs: this.clock.targetMs,
      videoQueueFrames: this.queue.length,
      droppedVideoFrames: this.droppedFrames,
      videoUnderruns: this.underruns,
      receivedFrames: this.receivedFrames,
      displayedFrames: this.displayedFrames,
      presentationLatencyMs: oldest ? Math.max(0, now - oldest.receivedAt) : 0,
    };
  }

  private dropAbove(count: number): void {
    while (this.queue.length > count) {
      this.queue.shift();
      this.droppedFrames += 1;
    }
  }
}
