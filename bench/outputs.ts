/*
 * Times each picture on its road from the engine's subscriber to the start of the native send in
 * another process, and sets that beside bare messages to a forked process. Both roads end in the
 * same Road figures, which run turns into rows, the plain road as the baseline. The engine road
 * wraps the platform's startHelper, so it can listen to the traffic with the sender process
 * without changing the engine. The roads run one after the other, so neither takes time from the
 * other.
 */
import { type ChildProcess, fork } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { PICTURE_MEMORY } from '../app/src/ndi/helpers.ts';
import { NdiService } from '../app/src/ndi/NdiService.ts';
import type { SenderCommand, SenderReport } from '../app/src/ndi/sender/senderMessages.ts';
import { syntheticPlatform } from '../tests/support/paintedPages.ts';
import { percentile, type Row } from './report.ts';

export const name = 'Two outputs at 50 pictures a second, from the engine to the native call';

const SECONDS = 10;
export const FPS = 50;
/**
 * Two outputs, 50 pictures and 10 seconds make 1000, so the engine passes with 990 pictures sent.
 */
const EXPECTED = 2 * FPS * SECONDS;
const CLOCKED = `${process.env.NODE_OPTIONS ?? ''} --import ${new URL('./support/clockedReports.mjs', import.meta.url)}`;

export interface Road {
  delays: number[];
  sent: number;
  dropped: number;
  /** Time of the main event loop for each picture. */
  loopMs: number;
}

export async function run(): Promise<Row[]> {
  const registry = mkdtempSync(join(tmpdir(), 'torva-bench-'));
  process.env.TORVA_NDI_LOOPBACK_DIR = registry;
  const plain = await plainMessages();
  const engine = await throughEngine();
  rmSync(registry, { recursive: true, force: true });

  // Of 1000 delays this takes the one at index 950 in rising order. Without any delays it is NaN,
  // and as NaN < 20 is false, the row fails.
  const late = (road: Road) => percentile(road.delays, 0.95);
  const row = (what: string, figure: (road: Road) => string, target: string, reached: boolean): Row => {
    return { what, measured: figure(engine), baseline: `${figure(plain)} (in plain messages)`, target, reached };
  };
  return [
    row('pictures sent', ({ sent }) => `${sent} of ${EXPECTED}`, 'all', engine.sent >= EXPECTED * 0.99),
    row('pictures dropped on the way', ({ dropped }) => String(dropped), '0', engine.dropped === 0),
    row('95th percentile', (road) => `${late(road).toFixed(1)} ms`, 'under 20 ms', late(engine) < 20),
    row('main loop for one picture', ({ loopMs }) => `${loopMs.toFixed(2)} ms`, 'under 2 ms', engine.loopMs < 2),
  ];
}

/** The whole engine: synthetic pages painted at full rate, its loops and sound, the real sender process. */
export async function throughEngine(
  seconds = SECONDS,
  settled = (_engine: NdiService) => {},
  session = { serverBaseUrl: 'http://127.0.0.1:9156', renderToken: 'bench' },
): Promise<Road> {
  const platform = syntheticPlatform();
  const handedOver = new Map<string, number>();
  const delays: number[] = [];
  let measuring = false;
  const launch = platform.startHelper;
  // Replaced before the engine is built, so the helpers it starts get the extra import and have
  // their messages timed.
  platform.startHelper = (script, { env, ...options }) => {
    const child = launch(script, { ...options, env: { ...env, NODE_OPTIONS: CLOCKED } });
    timePictures(child, (timecode, end) => {
      const begun = handedOver.get(timecode);
      // The arrival of the report decides what counts: a picture handed over just before measuring
      // began is still included, one reported after it ended is not.
      if (measuring && begun !== undefined) delays.push(end - begun);
    });
    return child;
  };
  const engine = new NdiService(platform, { logger: {}, programOutputFrameRate: FPS, ndiModuleName: 'loopback-ndi' });
  await engine.start(session);
  for (const id of ['render1', 'render2']) {
    engine.subscribeOutputStream(id, {
      video: ({ timecode }) => handedOver.set(`${id} ${timecode}`, performance.now()),
    });
  }
  await pause(2000);
  measuring = true;
  const droppedBefore = dropped(engine);
  // Runs after the warm-up and before the loop's first reading, so work it starts is measured, but
  // its own synchronous part is not charged to the loop.
  settled(engine);
  const before = performance.eventLoopUtilization();
  await pause(seconds * 1000);
  measuring = false;
  const { active } = performance.eventLoopUtilization(before);
  const lost = dropped(engine) - droppedBefore;
  await engine.stop();
  // 1500 ms of active loop over 1000 pictures gives 1.5 ms each.
  return { delays, sent: delays.length, dropped: lost, loopMs: active / delays.length };
}

/** On the way to the sender process as well as in it. The others paint more than they send while nobody watches them. */
function dropped(engine: NdiService): number {
  const { render1, render2 } = engine.getStatus().outputs;
  return render1.droppedFrames + render2.droppedFrames;
}

/** Tells when each picture's native call began: its report less the call itself. */
function timePictures(child: ChildProcess, tell: (picture: string, end: number) => void): void {
  const timecodes = new Map<string, string>();
  const send = child.send.bind(child) as (message: unknown, ...rest: unknown[]) => boolean;
  // A report names its picture by output and message id, so the timecode is noted here, before the
  // message leaves and its report can come back.
  child.send = ((message: SenderCommand, ...rest: unknown[]) => {
    if (message.type === 'video') {
      timecodes.set(`${message.outputId} ${message.id}`, `${message.outputId} ${message.frame.timecode}`);
    }
    return send(message, ...rest);
  }) as ChildProcess['send'];
  child.on('message', (report: SenderReport & { madeAt: bigint }) => {
    if (report.type !== 'video-sent') return;
    const picture = timecodes.get(`${report.outputId} ${report.id}`);
    // Both processes read the machine's monotonic clock in nanoseconds, so the difference is the
    // report's age in milliseconds. At 5000 ms here, an age of 2 and a native call of 3 put the
    // call's start at 4995.
    const age = Number(process.hrtime.bigint() - report.madeAt) / 1e6;
    if (picture) tell(picture, performance.now() - age - report.nativeSendMs);
  });
}

/** The same pictures at the same rate inside messages to a process that only says when they came. */
async function plainMessages(): Promise<Road> {
  // Advanced serialization carries the Buffer as bytes; the default would turn it into JSON text.
  const child = fork(fileURLToPath(new URL('./support/pictureEcho.ts', import.meta.url)), {
    serialization: 'advanced',
    env: { ...process.env, ...PICTURE_MEMORY },
  });
  const picture = Buffer.alloc(1920 * 1080 * 4, 1);
  const begun: number[] = [];
  const delays: number[] = [];
  let lost = 0;
  child.on('message', (id: number) => delays.push(performance.now() - begun[id]!));
  await pause(500);
  const before = performance.eventLoopUtilization();
  const start = performance.now();
  for (let id = 0; id < EXPECTED; id += 1) {
    // Pictures 0 and 1 are due at once, 2 and 3 after 20 ms. Counting from the start keeps one
    // late picture from shifting all that follow.
    const due = start + Math.floor(id / 2) * (1000 / FPS);
    while (performance.now() < due) await pause(Math.max(1, due - performance.now()));
    // Whatever is neither lost nor answered is still on the way: at id 10 with 1 lost and 5
    // answered that is 4, so this picture is dropped.
    begun[id] = performance.now();
    // the same rule as the engine's: two outputs with two pictures on the way each
    if (id - lost - delays.length >= 4) lost += 1;
    else child.send({ id, picture });
  }
  const { active } = performance.eventLoopUtilization(before);
  // The last answers get half a second to arrive and count as sent; the loop's reading is already
  // taken.
  await pause(500);
  child.kill();
  return { delays, sent: delays.length, dropped: lost, loopMs: active / delays.length };
}
