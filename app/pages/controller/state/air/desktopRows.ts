import { type OnAir, targetOf } from '../../../../shared/air.ts';
import type { RenderTarget } from '../../../../shared/protocol.ts';
import { DID_NOT_LOAD, type Outcome, type Show } from '../../../../shared/show.ts';
import { post, wordsOf } from '../../../shared/api.ts';
import { desktop } from '../../../shared/desktop.ts';
import { readConnections } from '../../../shared/media/connections.ts';
import { attempt } from '../../../shared/notices.ts';
import { sleep } from '../../../shared/sleep.ts';
import { type Cut, cutIn, meantBy } from '../../model/cut.ts';
import { addressIn, priorityIn } from '../../model/page.ts';
import { keyOf, type Row, typeOf } from '../../model/rundown.ts';
import { desk } from '../desk.ts';
import { socket } from '../events.ts';
import { take } from './air.ts';
import { sendCut } from './cuts.ts';

// Web pages are rows that the desktop carries out. Its own window does that, also for a browser, a Stream Deck or another
// controller's timeline, and always as the stored row says: anybody can send a command, with any address in it.

const tell = <Answer>(what: string, body: object) => post<Answer>(`/api/show/desktop/${what}`, body);

/** What the server is told of a row. */
type Told = Omit<Outcome, 'at'>;

/** From now on rows cut for real, or only rehearse. */
export const setLive = (live: boolean) =>
  attempt('The mode did not change', async () => {
    const answer = await desktop!.setHardwareActionMode(live);
    if (!answer.success) throw new Error(answer.error);
    await tellMode();
  });

export function workForRows(): void {
  if (!desktop) return;
  socket.on('connect', () => void attempt('The desktop’s rows are not ready', tellMode));
  desk.subscribe(lookForWork);
}

/** This page has told nothing yet: what the one before it was doing nobody goes on with. */
let isNew = true;

async function tellMode(): Promise<void> {
  const { live } = await desktop!.getHardwareActionMode();
  take(await tell<Show>('mode', { isLive: live, isNew }));
  isNew = false;
}

interface Given {
  isGiven: boolean;
  /** Cuts are sent, and not only rehearsed. */
  isLive: boolean;
  /** As it is stored: other controllers may have changed it just now. */
  row: Row | null;
}

const underWay = new Set<string>();

function lookForWork(): void {
  for (const key of desk.get().desktop?.asked ?? []) if (!underWay.has(key)) void carryOut(key);
}

/** The server gives each row once, and none that was taken back meanwhile. */
async function carryOut(key: string): Promise<void> {
  underWay.add(key);
  const outcome = await work(key).catch((error): Told => ({ state: 'failed', says: wordsOf(error) }));
  if (outcome) await tellSurely(key, outcome);
  underWay.delete(key);
  lookForWork();
}

const AGAIN_MS = 1000;

/** Until it has heard of its end, the server takes a row for under way, and doesn't ask for it again. */
async function tellSurely(row: string, outcome: Told): Promise<void> {
  while (!(await tell('outcome', { row, ...outcome }).catch(() => null))) await sleep(AGAIN_MS);
}

async function work(key: string): Promise<Told | undefined> {
  const { isGiven, row, isLive } = await tell<Given>('take', { row: key }).catch((error) => {
    throw new Error(`was not played: ${wordsOf(error)}`); // it may have been given all the same
  });
  if (!isGiven) return undefined;
  const type = row && typeOf(row);
  if (type === 'cut') return isLive ? cut(key, cutIn(row!)) : { state: 'rehearsed' };
  if (type !== 'page') throw new Error('asks nothing of the desktop');
  const item = desk.get().air.get(key);
  if (item) await openPage(row!, item);
  return undefined;
}

async function cut(key: string, cut: Cut): Promise<Told> {
  try {
    if (cut.choice.kind !== 'input') await tell('outcome', { row: key, state: 'building' });
    await readConnections();
    const switcher = meantBy(cut, desk.get().switchers ?? []);
    if (!switcher) throw new Error(`there is no switcher called ${cut.switcher.name}`);
    const { warning, overtaken } = await sendCut(switcher.id, cut);
    if (overtaken) return { state: 'overtaken' };
    return { state: 'sent', ...(warning && { says: `was sent, but: ${warning}` }) };
  } catch (error) {
    throw new Error(`was not sent: ${wordsOf(error)}`);
  }
}

const settingsOf = (row: Row, target: RenderTarget) => ({
  rowKey: keyOf(row),
  url: addressIn(row),
  priority: priorityIn(row),
  target: String(target),
});

async function openPage(row: Row, { outputs }: OnAir): Promise<void> {
  await desktop!.openActionBrowser({ ...settingsOf(row, targetOf(outputs)), live: true }).catch((error) => {
    throw new Error(`${DID_NOT_LOAD}: ${wordsOf(error)}`);
  });
}

/** In a window, before it goes on air or while it is there. */
export const showPage = (row: Row) =>
  attempt('The page was not opened', () =>
    desktop!.openActionBrowser({ ...settingsOf(row, row.renderTarget), live: false }),
  );
