import { execFile } from 'node:child_process';
import { readFile } from 'node:fs/promises';
import { promisify } from 'node:util';
import type { ProcessMetrics } from './DesktopPlatform.ts';

/** A process with the seconds it has worked since it began. */
export interface Worker {
  pid: number;
  type: string;
  cpuSeconds: number | null;
}

/** Tells each process's share of one processor since the last time somebody asked. */
export class ProcessMeter {
  private last = new Map<number, number>();
  private lastAt = performance.now();

  async measure(workers: Worker[]): Promise<ProcessMetrics[]> {
    const now = performance.now();
    const seconds = (now - this.lastAt) / 1000;
    const sizes = await workingSets(workers.map(({ pid }) => pid));
    const metrics = workers.map(({ pid, type, cpuSeconds }) => {
      const before = this.last.get(pid);
      const known = cpuSeconds !== null && before !== undefined && seconds > 0;
      return {
        pid,
        type,
        cpuPercent: known ? ((cpuSeconds - before) / seconds) * 100 : null,
        workingSetKb: sizes.get(pid) ?? null,
      };
    });
    this.last = new Map(workers.flatMap(({ pid, cpuSeconds }) => (cpuSeconds === null ? [] : [[pid, cpuSeconds]])));
    this.lastAt = now;
    return metrics;
  }
}

async function workingSets(pids: number[]): Promise<Map<number, number>> {
  if (process.platform === 'win32') return new Map();
  // to start a program there holds up the outputs, and this is asked when they are late already
  if (process.platform === 'linux') return new Map(await Promise.all(pids.map(residentKb)));
  const { stdout } = await promisify(execFile)('ps', ['-o', 'pid=,rss=', '-p', pids.join(',')]);
  return new Map(
    stdout
      .trim()
      .split('\n')
      .map((line) => line.trim().split(/\s+/).map(Number) as [number, number]),
  );
}

async function residentKb(pid: number): Promise<[number, number]> {
  const status = await readFile(`/proc/${pid}/status`, 'utf8').catch(() => ''); // it may have ended
  return [pid, Number(/^VmRSS:\s+(\d+)/m.exec(status)?.[1] ?? 0)];
}
