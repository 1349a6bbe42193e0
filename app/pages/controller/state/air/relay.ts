import { actionOf, afterCommand, goingOut, playsIn, targetOf } from '../../../../shared/air.ts';
import type { GraphicCommand, RenderTarget } from '../../../../shared/protocol.ts';
import { COMMAND_HEADER, type Press, UNTIL_HEADER } from '../../../../shared/show.ts';
import { ApiError, request } from '../../../shared/api.ts';
import { inOrder } from '../../../shared/inOrder.ts';
import { attempt, type Claim, type Notice, say } from '../../../shared/notices.ts';
import { sleep } from '../../../shared/sleep.ts';
import { steady } from '../../../shared/steady.ts';
import type { Leaving } from '../../model/places.ts';
import { namedIn } from '../../model/scene.ts';
import { desk, type Sent } from '../desk.ts';
import { socket } from '../events.ts';
import { shareEdits } from '../rundown/edits.ts';
import { atHand } from './aim.ts';
import { onServerClock, readShow } from './air.ts';

export interface Told {
  command: GraphicCommand;
  target: RenderTarget;
}

interface Doing extends Omit<Press, 'commands'> {
  /** What the operator reads when it didn't work, in front of the reason, and as long as it is true. */
  failure: string;
  isTrue: Claim;
  /** This desk knows what came of it. */
  onHeard?(): void;
  /** Milliseconds; after that it would surprise whoever pressed the key. */
  patience?: number;
}

/** The desktop does what a row says, as it is stored. */
const SERVER_PATIENCE_MS = 3000;
/** Whoever sees a new word on air should have it in his row by then, or his key would offer to send the old one. */
const WORD_MS = 250;

/** Sends all that a key does to the render pages, in one go; the team's follow what is on air. */
export function relay(told: readonly Told[], { failure, isTrue, onHeard, patience, ...press }: Doing): void {
  const commands = told.map(({ command, target }) => ({
    ...command,
    template: command.template || undefined, // what names none, render pages pass over
    renderTarget: target,
  }));
  const shared = shareEdits();
  const isRowRead = told.some(({ command }) => playsIn(command) && actionOf(command));
  const waitMs = isRowRead ? SERVER_PATIENCE_MS : press.changes ? WORD_MS : 0;
  queue({
    ready: waitMs ? Promise.race([shared, sleep(waitMs)]) : undefined,
    failure,
    isTrue,
    path: '/api/show/press',
    body: { ...press, commands },
    onHeard,
    patience,
    after: (air) => told.reduce((now, { command, target }) => afterCommand(now, command, target, steady()), air),
  });
}

export function goings(out: readonly Leaving[]): Told[] {
  const { air } = atHand();
  return out.flatMap(({ key, outputs }) => {
    const item = air.get(key);
    return item ? { command: goingOut(item.command), target: targetOf(outputs) } : [];
  });
}

export function takeOut(out: readonly Leaving[], run?: string, onHeard?: () => void): void {
  const names = out.map(({ key }) => namedIn(atHand(), key));
  const failure = `${names.join(' and ')} ${names.length > 1 ? 'are' : 'is'} still on air`;
  if (out.length) relay(goings(out), { failure, isTrue: (air) => out.some(({ key }) => air.has(key)), run, onHeard });
}

export const clear = () =>
  queue({
    failure: 'The outputs were not cleared',
    isTrue: ({ size }) => size > 0,
    path: '/api/clear-all',
    body: {},
    after: () => new Map(),
  });

/** One key at a time, in their order: an out must never overtake the in before it. */
const road = inOrder();

/** Done once everything was sent that has been told until now. */
export const allSent = () => road(async () => {});

interface Order extends Pick<Sent, 'after'>, Pick<Doing, 'failure' | 'isTrue' | 'onHeard' | 'patience'> {
  path: string;
  body: object;
  /** It isn't sent before that. */
  ready?: Promise<unknown> | undefined;
}

/** Sent from this page alone; only secure addresses draw better names. */
const sender = `${Date.now()}-${Math.random()}`;
let count = 0;

function queue({ after, failure, isTrue, onHeard, ready, patience = SERVER_PATIENCE_MS, ...asked }: Order): void {
  const id = `${sender}-${++count}`;
  const until = steady() + patience;
  /** What has come about all the same is no news, and takes no other from the foot. */
  const sayWhy = (notice: Notice) => {
    if (isTrue(desk.get().air)) say({ ...notice, isTrue });
  };
  desk.set({ sent: [...desk.get().sent, { id, after }] });
  road(async () => {
    await ready;
    if (await attempt(failure, () => insist(id, asked, until), sayWhy)) void hearOf(id).then(onHeard);
    else forget(id);
  });
}

const AGAIN_MS = 100;

/** Asks until there is an answer, and the server does it once. False: it isn't wanted any more. */
async function insist(id: string, { path, body }: Pick<Order, 'path' | 'body'>, until: number): Promise<boolean> {
  for (let left = until - steady(); left > 0; left = until - steady()) {
    const theirs = onServerClock(until);
    const headers = { [COMMAND_HEADER]: id, ...(theirs !== undefined && { [UNTIL_HEADER]: String(theirs) }) };
    const asked = request<{ status: string } | null>(path, { body, headers, timeout: left });
    const status = await asked.then((answer) => answer?.status, statusIfLost);
    if (status === 'out') throw new Error('It was out already');
    if (status !== 'lost' && status !== 'late') return status !== 'stopped';
    // This computer may have slept, and its clock with it.
    if (status === 'late') await readShow();
    await sleep(AGAIN_MS);
  }
  throw new Error('The server did not answer');
}

function statusIfLost(error: unknown): 'lost' {
  if (error instanceof ApiError && error.status === 0) return 'lost';
  throw error;
}

const isUnderWay = (id: string) => desk.get().sent.some((sent) => sent.id === id);
const forget = (id: string) => desk.set({ sent: desk.get().sent.filter((sent) => sent.id !== id) });

const LATE_MS = 500;
const LOOK_MS = 20;

/** The event channel tells what came of a command; when it doesn't, the server is asked. */
async function hearOf(id: string): Promise<void> {
  for (const until = steady() + LATE_MS; socket.connected && isUnderWay(id) && steady() < until; ) await sleep(LOOK_MS);
  if (!isUnderWay(id)) return;
  doubtChannel();
  while (isUnderWay(id) && !(await readShow())) await sleep(LATE_MS);
  forget(id);
}

const SILENCE_MS = 2000;
let doubt: ReturnType<typeof setTimeout> | undefined;

/** A busy computer hears late. A channel that stays silent is broken, though nobody has said so: it is opened anew. */
function doubtChannel(): void {
  if (doubt || !socket.connected) return;
  const trust = () => {
    clearTimeout(doubt);
    doubt = undefined;
  };
  doubt = setTimeout(() => {
    trust();
    socket.off('show', trust).disconnect().connect();
  }, SILENCE_MS);
  socket.once('show', trust);
}
