import type { RemoteOrders } from '../../../../shared/hubEvents.ts';
import { inOrder } from '../../../shared/inOrder.ts';
import { foot } from '../../../shared/notices.ts';
import { steady } from '../../../shared/steady.ts';
import { aimAt } from '../../model/aim.ts';
import { type Deck, deckOf, playing } from '../../model/deck.ts';
import { rowIn } from '../../model/scene.ts';
import type { Desk } from '../desk.ts';
import { socket } from '../events.ts';
import { openRundown } from '../rundown/rows.ts';
import { moveSelected } from '../rundown/rundown.ts';
import { selectBy } from '../rundown/selection.ts';
import { atHand } from './aim.ts';
import { perform } from './playout.ts';

// What a Stream Deck and other callers from outside ask for. The server lets one controller carry it out.

const road = inOrder();

/** Only the controller that is to obey gets a call, and can answer it. */
const obeying =
  <Asked>(command: (call: string, asked: Asked) => unknown) =>
  (asked: Asked, call?: string, answer?: (why?: string) => void) => {
    if (call && answer) void road(async () => answer(await carryOut(() => command(call, asked), call)));
  };

const ORDERS: RemoteOrders = {
  'control:play': obeying(toggle),
  'control:toggle': obeying(toggle),
  'control:stop': obeying(takeOut),
  'control:next': obeying(() => selectBy(1, false)),
  'control:previous': obeying(() => selectBy(-1, false)),
  'control:move-up': obeying(() => moveSelected(-1)),
  'control:move-down': obeying(() => moveSelected(1)),
  'torvaconnect:load-playlist': obeying((call, { playlistId }) =>
    openRundown('The rundown was not opened', { playlistId }, call),
  ),
  'torvaconnect:play-item': obeying((call, { itemId }) => playNamed(call, String(itemId))),
};

export function followRemote(): void {
  for (const [event, obey] of Object.entries(ORDERS)) socket.on(event as keyof RemoteOrders, obey);
  socket.on('disconnect', () => {
    isReady = false;
  });
  window.addEventListener('pointerdown', use, true);
  window.addEventListener('keydown', use, true);
  window.addEventListener('pagehide', () => usedAt && sessionStorage.setItem(USED, String(usedAt)));
}

/** Tells why it couldn't be done: whatever goes wrong on the way is said at the foot as well. */
async function carryOut(command: () => unknown, call: string): Promise<string | undefined> {
  if (!(await ask('remote:awaits', call))) return undefined;
  const { notice: before } = foot.get();
  try {
    await command();
  } catch (error) {
    return (error as Error).message;
  }
  const { notice } = foot.get();
  return notice?.problem && notice !== before ? notice.text : undefined;
}

/** Whoever calls reads no keys: he means what is there now, and what went on air last. */
function sceneNow(): Desk {
  const scene = { ...atHand(), contact: true, fresh: null };
  return { ...scene, aim: aimAt({ ...scene, current: scene.latest }, steady()) };
}

/** One key of a Stream Deck plays the selected row in, and takes it out. */
function toggle(call: string): Promise<void> {
  const scene = sceneNow();
  const selected = scene.selected ?? '';
  const isOn = scene.air.has(selected) || scene.runs[selected.replace('group:', '')];
  return act(deckOf(scene)[isOn ? 'out' : 'in'], call);
}

async function takeOut(call: string): Promise<void> {
  const scene = sceneNow();
  const { out } = deckOf(scene);
  if (out.act || scene.air.size) await act(out, call);
}

async function playNamed(call: string, key: string): Promise<void> {
  const scene = sceneNow();
  const row = rowIn(scene, key);
  if (!row) throw new Error('That row is not in the open rundown');
  // What is on air already is told again: its values may be others by now.
  if (scene.air.has(key)) await perform(playing(row, scene), { run: call });
  else await act(deckOf({ ...scene, selected: key }).in, call);
}

function act({ act, says }: Deck['in'], run: string): Promise<void> {
  if (!act) throw new Error(says);
  return perform(act, { run });
}

const ask = (question: 'remote:awaits' | 'remote:obeys', about?: string): Promise<boolean> =>
  socket.emitWithAck(question, about).catch(() => false); // the line broke

/** Whether this is the controller that obeys. */
export const obeys = () => ask('remote:obeys');

/** When somebody last used this window. Its tab keeps it over a reload, and for no other one. */
const USED = 'torva-used';
let usedAt = Number(sessionStorage.getItem(USED)) || null;
sessionStorage.removeItem(USED);

/** The server knows that this controller can carry out commands. */
let isReady = false;

export function beReady(): void {
  isReady = socket.connected;
  tellUse();
}

function use(): void {
  usedAt = steady();
  tellUse();
}

const tellUse = () => isReady && socket.emit('remote:used', usedAt && steady() - usedAt);
