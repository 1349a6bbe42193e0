import { type IntervalHistogram, monitorEventLoopDelay } from 'node:perf_hooks';

const RESOLUTION_MS = 20;

/** How late the main event loop runs, in windows of one reading. */
export class EventLoopWatch {
  private histogram: IntervalHistogram | null = null;

  start(): void {
    this.histogram ??= monitorEventLoopDelay({ resolution: RESOLUTION_MS });
    this.histogram.enable();
  }

  stop(): void {
    this.histogram?.disable();
    this.histogram = null;
  }

  /** The 95th percentile of the delay since the last reading, in milliseconds. The sampling pause itself is none. */
  take(): number {
    if (!this.histogram) return 0;
    const delay = this.histogram.percentile(95) / 1e6 - RESOLUTION_MS;
    this.histogram.reset();
    return Number.isFinite(delay) ? Math.max(0, Math.round(delay * 10) / 10) : 0;
  }
}
