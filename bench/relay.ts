/*
 * Sends graphics updates by POST and watches one connected page for the events they cause, first
 * against a plain relay and then against the real server. Each server gets the same audience,
 * warm-up, latency test and pressure test, so the plain relay's figures serve as the baseline. The
 * latency test keeps one command under way, the pressure test sixteen.
 */
import { type ChildProcess, fork } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import type { Socket } from 'socket.io-client';
import { Pool } from 'undici';
import { connectPage, registerAccount } from '../tests/support/accounts.ts';
import { startTestServer } from '../tests/support/startTestServer.ts';
import { percentile, type Row } from './report.ts';

const PAGES = 200;
const UPDATES = 400;
const WARM_UP = 500;
const PAUSE_MS = 5;
const PRESSURE_MS = 5000;
/**
 * Both the number of connections in the pool and the number of loops that post, so no loop has to
 * wait for a free connection.
 */
const IN_FLIGHT = 16;
export const COMMAND = {
  template: 'RU3/RU3.html',
  itemId: '12',
  f0: 'Maria Lopez',
  f1: 'Mayor',
  animation: 'animate-in',
};

export const name = `Graphics update: from the POST to its event in a render page, ${PAGES} pages connected`;

export async function run(): Promise<Row[]> {
  const server = await startTestServer();
  const plain = fork(join(import.meta.dirname, 'support/plainRelay.ts'));
  // The relay's first message is the port it listens on, so nothing is sent to it before it is
  // ready.
  const plainUrl = `http://127.0.0.1:${(await once(plain, 'message'))[0]}`;
  try {
    const { headers, render_token: renderToken } = await registerAccount(server.url, 'operator@example.com');
    const baseline = await measure(plainUrl, { renderToken }, {});
    const relay = await measure(server.url, { renderToken }, { ...headers });
    // The target is relative to this machine: at 2000 updates a second for the plain relay, the
    // server needs 1400.
    const share = relay.perSecond / baseline.perSecond;
    return [
      {
        what: '95th percentile',
        measured: `${relay.p95.toFixed(2)} ms`,
        baseline: `${baseline.p95.toFixed(2)} ms (plain event library)`,
        target: 'under 5 ms',
        reached: relay.p95 < 5,
      },
      {
        what: 'updates a second',
        measured: relay.perSecond.toFixed(0),
        baseline: `${baseline.perSecond.toFixed(0)} (plain event library)`,
        target: 'at least 0.7 of it',
        reached: share >= 0.7,
      },
    ];
  } finally {
    // Also reached when a measurement throws, so that neither server outlives the run.
    plain.kill();
    await server.stop();
  }
}

async function measure(url: string, auth: { renderToken: string }, headers: Record<string, string>) {
  const audience = await seatAudience(url, auth.renderToken);
  const page = await connectPage(url, auth);
  const caller = new Pool(url, { connections: IN_FLIGHT });
  const post = async (body: object) => {
    const request = {
      path: '/api/update',
      method: 'POST',
      headers: { 'content-type': 'application/json', ...headers },
    };
    const answer = await caller.request({ ...request, method: 'POST', body: JSON.stringify(body) });
    // The body has to be read or thrown away before undici can use the connection for the next
    // request.
    await answer.body.dump();
  };
  // Sent before any figure is taken, so that first-time costs such as compiling code stay out of
  // the results.
  for (let turn = 0; turn < WARM_UP; turn += 1) await post(COMMAND);
  const p95 = await latency(page, post);
  const perSecond = await throughput(page, post);
  page.close();
  audience.kill();
  await caller.close();
  return { p95, perSecond };
}

/** All pages but the measured one, in a process of their own as browsers are. */
export async function seatAudience(url: string, renderToken: string): Promise<ChildProcess> {
  // 199 pages sit here and the measured one is the 200th. The audience sends its message after all
  // of them are connected, so no figure is taken with a half-filled house.
  const audience = fork(join(import.meta.dirname, 'support/audience.ts'), [url, renderToken, String(PAGES - 1)]);
  await once(audience, 'message');
  return audience;
}

/** One command at a time, as an operator sends them. */
async function latency(page: Socket, post: (body: object) => Promise<void>): Promise<number> {
  const times: number[] = [];
  for (let turn = 0; turn < UPDATES; turn += 1) {
    // Listening begins before the POST, since the event may arrive earlier than the answer.
    const arrived = new Promise((done) => page.once('update', done));
    const start = performance.now();
    const answered = post(COMMAND);
    await arrived;
    times.push(performance.now() - start);
    // The clock has already stopped; this wait keeps two commands from overlapping.
    await answered;
    await setTimeout(PAUSE_MS);
  }
  return percentile(times, 0.95);
}

async function throughput(page: Socket, post: (body: object) => Promise<void>): Promise<number> {
  let arrived = 0;
  page.on('update', () => {
    arrived += 1;
  });
  const end = performance.now() + PRESSURE_MS;
  const sendOn = async () => {
    // All loops share one end, and each sends its next command as soon as the last is answered,
    // which keeps up to sixteen under way.
    while (performance.now() < end) await post(COMMAND);
  };
  await Promise.all(Array.from({ length: IN_FLIGHT }, sendOn));
  // 10,000 events in 5000 ms make 2000 a second. Events are counted, not answers, so an update
  // that never reaches the page adds nothing.
  return (arrived * 1000) / PRESSURE_MS;
}
