import { type OnAir, targetOf } from '../../../shared/air.ts';
import type { RenderTarget } from '../../../shared/protocol.ts';
import type { Outcome, Show } from '../../../shared/show.ts';
import { post, wordsOf } from '../../shared/api.ts';
import { desktop } from '../../shared/desktop.ts';
import { addressIn, priorityIn } from '../model/page.ts';
import { keyOf, type Row, typeOf } from '../model/rundown.ts';
import { take } from './air.ts';
import { attempt, desk } from './desk.ts';
import { socket } from './events.ts';

// Web pages are rows that the desktop carries out. Its own window does that, also for a browser, a Stream Deck or another
// controller's timeline, and always as the stored row says: anybody can send a command, with any address in it.

const tell = <Answer>(what: string, body: object) => post<Answer>(`/api/show/desktop/${what}`, body);
const tellOutcome = (row: string, outcome: Omit<Outcome, 'at'>) => tell('outcome', { row, ...outcome });

export function workForRows(): void {
  if (!desktop) return;
  socket.on('connect', () => void attempt('The desktop’s rows are not ready', tellMode));
  desk.subscribe(lookForWork);
}

async function tellMode(): Promise<void> {
  const { live } = await desktop!.getHardwareActionMode();
  take(await tell<Show>('mode', { isLive: live }));
}

interface Given {
  isGiven: boolean;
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
    await work(key, answer.row).catch((error) => tellOutcome(key, { state: 'failed', says: wordsOf(error) }));
  underWay.delete(key);
  lookForWork();
}

async function work(key: string, row: Row | null): Promise<void> {
  if (!row || typeOf(row) !== 'page') throw new Error('is no web page');
  const item = desk.get().air.get(key);
  if (item) await openPage(row, item);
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
