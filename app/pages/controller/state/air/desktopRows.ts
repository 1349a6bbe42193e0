import { type OnAir, targetOf } from '../../../../shared/air.ts';
import type { RenderTarget } from '../../../../shared/protocol.ts';
import type { Outcome, Show } from '../../../../shared/show.ts';
import { post, wordsOf } from '../../../shared/api.ts';
import { desktop } from '../../../shared/desktop.ts';
import { readConnections } from '../../../shared/media/connections.ts';
import { attempt } from '../../../shared/notices.ts';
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
const tellOutcome = (row: string, outcome: Omit<Outcome, 'at'>) => tell('outcome', { row, ...outcome });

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
  const answer = await tell<Given>('take', { row: key }).catch(() => null); // it says so itself
  if (answer?.isGiven)
    await work(key, answer).catch((error) => tellOutcome(key, { state: 'failed', says: wordsOf(error) }));
  underWay.delete(key);
  lookForWork();
}

async function work(key: string, { row, isLive }: Given): Promise<unknown> {
  const type = row && typeOf(row);
  if (type === 'cut') return isLive ? cut(key, cutIn(row!)) : tellOutcome(key, { state: 'rehearsed' });
  if (type !== 'page') throw new Error('asks nothing of the desktop');
  const item = desk.get().air.get(key);
  return item && openPage(row!, item);
}

async function cut(key: string, cut: Cut): Promise<void> {
  if (cut.choice.kind !== 'input') await tellOutcome(key, { state: 'building' });
  try {
    await readConnections();
    const switcher = meantBy(cut, desk.get().switchers ?? []);
    if (!switcher) throw new Error(`there is no switcher called ${cut.switcher.name}`);
    const warning = await sendCut(switcher.id, cut);
    await tellOutcome(key, { state: 'sent', ...(warning && { says: `was sent, but: ${warning}` }) });
  } catch (error) {
    throw new Error(`was not sent: ${wordsOf(error)}`);
  }
}

const settingsOf = (row: Row, target: RenderTarget) => ({
  ...{ rowKey: keyOf(row), url: addressIn(row), priority: priorityIn(row) },
  target: String(target),
});

async function openPage(row: Row, { outputs }: OnAir): Promise<void> {
  await desktop!.openActionBrowser({ ...settingsOf(row, targetOf(outputs)), live: true }).catch((error) => {
    throw new Error(`did not load: ${wordsOf(error)}`);
  });
}

/** In a window, before it goes on air or while it is there. */
export const showPage = (row: Row) =>
  attempt('The page was not opened', () =>
    desktop!.openActionBrowser({ ...settingsOf(row, row.renderTarget), live: false }),
  );
