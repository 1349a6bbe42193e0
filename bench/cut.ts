import { execFileSync } from 'node:child_process';
import { type EventEmitter, once } from 'node:events';
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { type FileHandle, open } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import { postJson, registerAccount } from '../tests/support/accounts.ts';
import { startAtem } from '../tests/support/devices/atem.ts';
import { startTricaster, type TricasterStandIn } from '../tests/support/devices/tricaster.ts';
import { startTestServer } from '../tests/support/startTestServer.ts';
import { percentile, type Row } from './report.ts';

const CUTS = 200;
const PAUSE_MS = 10;
const TARGET_MS = 50;

export const name = 'Cut: from the request to its command at the switcher (95th percentile)';

export async function run(): Promise<Row[]> {
  const shares = mkdtempSync(join(tmpdir(), 'torva-shares-'));
  const server = await startTestServer({ desktop: true, env: { TORVA_TRICASTER_SHARES: shares } });
  const [tricaster, atem] = await Promise.all([startTricaster(), startAtem()]);
  try {
    const { headers } = await registerAccount(server.url, 'operator@example.com');
    const sources = `${server.url}/api/tricaster-connections`;
    const add = async (source: object) => {
      const { connection } = (await (await postJson(sources, source, headers)).json()) as {
        connection: { id: number };
      };
      await fetch(`${sources}/${connection.id}/switcher-capabilities`, { headers });
      return `${sources}/${connection.id}`;
    };
    const desk = await add({ name: 'Desk', url: tricaster.url });
    const truck = await add({ name: 'Truck', url: atem.address, sourceType: 'atem' });
    // Gives back a function instead of a promise, because the timing loop has to start its clock
    // before each request leaves.
    const cut = (source: string, input: string) => () =>
      postJson(`${source}/switcher-route`, { inputId: input, destination: 'preview' }, headers);
    const shortcut = `${tricaster.url}/v1/shortcut?name=main_b_row_named_input&value=input2`;

    const direct = await timed(tricaster.events, 'shortcut', () => fetch(shortcut));
    const row = async (
      what: string,
      events: EventEmitter,
      event: string,
      ask: () => Promise<Response>,
    ): Promise<Row> => {
      const measured = await timed(events, event, ask);
      return {
        what,
        measured: `${measured.toFixed(1)} ms`,
        baseline: `${direct.toFixed(1)} ms (asking a TriCaster directly)`,
        target: `under ${TARGET_MS} ms`,
        reached: measured < TARGET_MS,
      };
    };
    const report = [
      await row('TriCaster', tricaster.events, 'shortcut', cut(desk, 'input2')),
      await row('ATEM', atem.events, 'command', cut(truck, '2')),
    ];
    const share = await hangEverythingElse(tricaster, shares, () =>
      fetch(`${desk}/switcher-capabilities`, { headers }),
    );
    report.push(
      await row('TriCaster whose documents and share hang', tricaster.events, 'shortcut', cut(desk, 'input2')),
    );
    // Closing the writing end lets the waiting reader reach its end of file before the server is
    // stopped.
    await share.close();
    return report;
  } finally {
    tricaster.close();
    atem.close();
    await server.stop();
    rmSync(shares, { recursive: true });
  }
}

async function timed(events: EventEmitter, event: string, ask: () => Promise<Response>): Promise<number> {
  const times: number[] = [];
  for (let turn = 0; turn < CUTS; turn += 1) {
    // Listening starts before the request is sent. An event emitted earlier would be missed, and
    // the turn would wait forever.
    const arrived = once(events, event);
    const start = performance.now();
    const answered = ask();
    await arrived;
    times.push(performance.now() - start);
    // The clock has already stopped. The answer is still read to its end, so that no request of
    // this turn runs on into the next.
    await (await answered).text();
    await setTimeout(PAUSE_MS);
  }
  return percentile(times, 0.95);
}

/** Leaves the server waiting for the presets on the switcher's share, and for a document of another request. */
async function hangEverythingElse(
  tricaster: TricasterStandIn,
  shares: string,
  ask: () => Promise<Response>,
): Promise<FileHandle> {
  const folder = join(shares, new URL(tricaster.url).hostname, 'Sessions/Harbour/presets/v1');
  mkdirSync(folder, { recursive: true });
  execFileSync('mkfifo', [join(folder, 'Preset1.xml')]);
  ask().catch(() => {});
  // Opening a named pipe for writing waits until somebody opens it for reading, so this returns
  // only once the preset is being read. Nothing is written to it: the reader gets neither data nor
  // an end while the handle stays open.
  const share = await open(join(folder, 'Preset1.xml'), 'w');
  // A handler that does nothing leaves the request unanswered. It is set only after the first
  // request has reached the share, and the second request then meets it.
  tricaster.instead.set('/v1/dictionary', () => {});
  ask().catch(() => {});
  return share;
}
