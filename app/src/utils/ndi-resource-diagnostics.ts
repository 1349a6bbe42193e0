/*
 * Takes two snapshots of load, as plain values with null for what can't be told. One joins the
 * figures of the operating system with those that the desktop app reports about its own processes;
 * the other runs `ps` and parses its lines. Both mark processes by looking up their id in a map of
 * roles that the caller gives, and nothing is kept between calls.
 */
import { execFile } from 'node:child_process';
import { readFile } from 'node:fs/promises';
import os from 'node:os';
import { promisify } from 'node:util';
import type { DesktopApp, ProcessMetrics } from '../platform/DesktopPlatform.ts';

/** What a process is to us, by its id. */
type ProcessRoles = ReadonlyMap<number, string>;

const APP_PROCESSES = 10;
const SYSTEM_PROCESSES = 8;
/**
 * Id, CPU percent, kilobytes and name: "412 3.5 20480 /usr/bin/some tool" matches, and the name
 * may hold spaces because it takes the rest.
 */
const PS_LINE = /^(\d+)\s+(\d+(?:\.\d+)?)\s+(\d+)\s+(.+)$/;

const rounded = (value: number, digits: number) => (Number.isFinite(value) ? Number(value.toFixed(digits)) : null);
/**
 * Expects kilobytes, so callers divide bytes by 1024 first; 1536 gives 1.5.
 */
const asMb = (kilobytes: number | null) => (kilobytes === null ? null : rounded(kilobytes / 1024, 1));

/** How busy this computer and the app's own processes are. */
export async function getNdiHostResourceSnapshot({
  app,
  processRoles = new Map(),
}: {
  app: Pick<DesktopApp, 'processMetrics'>;
  processRoles?: ProcessRoles;
}) {
  const [metrics, swap] = await Promise.all([app.processMetrics(), readSwap()]);
  const logicalCpuCount = os.cpus().length;
  const load = os.loadavg();
  return {
    sampledAt: new Date().toISOString(),
    platform: process.platform,
    logicalCpuCount,
    loadAverage: load.map((average) => rounded(average, 2)),
    oneMinuteLoadPerCpu: rounded(load[0]! / logicalCpuCount, 2),
    memory: {
      totalMb: asMb(os.totalmem() / 1024),
      freeMb: asMb(os.freemem() / 1024),
      swapTotalMb: asMb(swap.total),
      swapFreeMb: asMb(swap.free),
    },
    appProcesses: metrics
      .sort((one, other) => (other.cpuPercent ?? 0) - (one.cpuPercent ?? 0))
      .slice(0, APP_PROCESSES)
      .map((process) => describe(process, processRoles)),
  };
}

function describe({ pid, type, cpuPercent, workingSetKb }: ProcessMetrics, roles: ProcessRoles) {
  return {
    pid,
    role: roles.get(pid) ?? null,
    type,
    cpuPercent: cpuPercent === null ? null : rounded(cpuPercent, 1),
    workingSetMb: asMb(workingSetKb),
  };
}

/** In kilobytes; null where the system doesn't tell. */
async function readSwap(): Promise<{ total: number | null; free: number | null }> {
  // Where this can't be read, the empty text matches nothing and both figures become null.
  const text = await readFile('/proc/meminfo', 'utf8').catch(() => '');
  const figure = (name: string) => {
    const found = new RegExp(`^${name}:\\s+(\\d+) kB`, 'm').exec(text);
    return found ? Number(found[1]) : null;
  };
  return { total: figure('SwapTotal'), free: figure('SwapFree') };
}

/** The busiest processes of the whole computer, and ours among them. Only macOS can tell. */
export async function getNdiSystemProcessSnapshot({
  platform = process.platform,
  exec = promisify(execFile),
  processRoles = new Map(),
}: {
  platform?: NodeJS.Platform;
  exec?: (file: string, args: string[], limits: object) => Promise<{ stdout: string }>;
  processRoles?: ProcessRoles;
} = {}) {
  if (platform !== 'darwin') return { platform, supported: false, processes: [] };
  // With the default `exec`, a `ps` that runs longer or prints more than this rejects, and the
  // whole snapshot with it.
  const limits = { timeout: 1500, maxBuffer: 1024 * 1024 };
  // The equals signs leave the headings empty, so that no title line is printed.
  const { stdout } = await exec('/bin/ps', ['-A', '-o', 'pid=,pcpu=,rss=,comm='], limits);
  const processes = stdout
    .split('\n')
    .flatMap((line) => readProcess(line.trim(), processRoles) ?? [])
    .sort((one, other) => other.cpuPercent! - one.cpuPercent!);
  // The list is sorted by now, so `place` is the rank: the first eight stay, and one with a role
  // stays even at rank 30.
  return {
    platform,
    sampledAt: new Date().toISOString(),
    supported: true,
    processes: processes.filter(({ role }, place) => place < SYSTEM_PROCESSES || role),
  };
}

function readProcess(line: string, roles: ProcessRoles) {
  const [, id, cpu, kilobytes, name] = PS_LINE.exec(line) ?? [];
  if (!id) return null;
  const pid = Number(id);
  return {
    pid,
    role: roles.get(pid) ?? null,
    cpuPercent: rounded(Number(cpu), 1),
    residentMemoryMb: asMb(Number(kilobytes)),
    name: name!.trim().slice(0, 160),
  };
}
