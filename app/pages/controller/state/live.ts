import {
  AIR,
  type AirReport,
  type AirTrouble,
  type GraphicCommand,
  type RenderTarget,
} from '../../../shared/protocol.ts';
import { desktop } from '../../shared/desktop.ts';
import type { OnAir } from '../model/air.ts';
import { deckOf } from '../model/deck.ts';
import { keyOf } from '../model/rundown.ts';
import { linesIn, rowIn } from '../model/scene.ts';
import { type Desk, desk, note } from './desk.ts';
import { socket } from './events.ts';
import { followHand, onRemote } from './hand.ts';
import { loadLook } from './look.ts';
import { followOutputs } from './outputs.ts';
import {
  onCleared,
  onCommand,
  onConnected,
  onEndedItself,
  onReport,
  onTrouble,
  perform,
  press,
  putIn,
} from './playout.ts';
import { loadRundown, onOpened, onRows, openRundown } from './rows.ts';
import { moveSelected } from './rundown.ts';
import { select, selectBy } from './selection.ts';
import { followStage } from './stage.ts';
import { keepTeamStage } from './teamStage.ts';
import { loadTemplates } from './templates.ts';

/** Connects the desk to the server; from here on it follows the server's events. */
export function goLive(): void {
  restoreAir();
  socket.on('connect', () => {
    desk.set({ connected: true });
    onConnected();
    void readEverything();
  });
  socket.on('disconnect', () => desk.set({ connected: false }));

  socket.on('playlist:open', onOpened);
  socket.on('playlist:update', onRows);
  socket.on('templates:updated', loadTemplates);
  socket.on('colors:change', loadLook);

  const relayed: [string, RenderTarget][] = [
    ['update', 'both'],
    ['update:render1', 1],
    ['update:render2', 2],
  ];
  for (const [event, target] of relayed) socket.on(event, (command: GraphicCommand) => onCommand(command, target));
  socket.on('clear:all', onCleared);
  socket.on('template:size', (report: AirReport) => report.itemId === AIR && report.graphics && onReport(report));
  socket.on('template:size', (told: AirTrouble) => told.itemId === AIR && told.trouble && onTrouble(told));
  socket.on('item:auto-stop', ({ itemId }: { itemId: string }) => onEndedItself(itemId));

  onRemote('control:play', toggle);
  onRemote('control:toggle', toggle);
  onRemote('control:stop', () => press('out'));
  onRemote('control:next', () => selectBy(1, false));
  onRemote('control:previous', () => selectBy(-1, false));
  onRemote('control:move-up', () => moveSelected(-1));
  onRemote('control:move-down', () => moveSelected(1));
  onRemote('torvaconnect:load-playlist', ({ playlistId }: { playlistId: number }) =>
    openRundown('The rundown was not opened', { playlistId }),
  );
  onRemote('torvaconnect:play-item', ({ itemId }: { itemId: number }) => playNamed(String(itemId)));
  followHand();
  followOutputs();
  followStage();
  keepTeamStage();
}

async function readEverything(): Promise<void> {
  await Promise.all([loadTemplates(), loadLook(), loadRundown()]);
  const { rows, selected, air } = desk.get();
  const isThere = linesIn(rows).some(({ key }) => key === selected) || air.has(selected ?? '');
  if (rows[0] && !isThere) select(keyOf(rows[0]));
}

/** One key of a Stream Deck plays the selected row in, and takes it out. */
function toggle(): void {
  const scene = desk.get();
  const onAir = scene.selected && scene.air.has(scene.selected);
  const { act } =
    onAir || scene.runs[scene.selected?.replace('group:', '') ?? ''] ? deckOf(scene).out : deckOf(scene).in;
  if (act) perform(act);
}

function playNamed(key: string): void {
  if (rowIn(desk.get(), key)) putIn(key);
  else note('An outside control asked for a graphic that is not in this rundown');
}

/** Without a controller nobody takes a graphic out, and the desktop ends its outputs with its window. */
window.addEventListener('beforeunload', (event) => {
  const { air, connected } = desk.get();
  if (!air.size || !connected || leaving) return;
  event.preventDefault();
  if (desktop) setTimeout(askBeforeLeaving);
});

let leaving = false;

/** The desktop refuses the browser's own question, which would stop this page while it stands there. */
function askBeforeLeaving(): void {
  const close = () => {
    leaving = true;
    window.close();
  };
  note('Something is on air. Closing this window ends the outputs.', { label: 'Close all the same', run: close });
}

// ---- a reloaded page still knows what is on air

const KEPT = 'torva-desk';

function restoreAir(): void {
  desk.subscribe(keepAir);
  const kept = sessionStorage.getItem(KEPT);
  if (!kept) return;
  const { air, ...rest } = JSON.parse(kept) as Partial<Desk> & { air: [string, OnAir][] };
  desk.set({ ...rest, air: new Map(air) });
}

let keptAir: unknown;

function keepAir(): void {
  const { air, runs, played, selected, current } = desk.get();
  const now = [air, runs, played, selected, current];
  if (Array.isArray(keptAir) && now.every((part, at) => part === (keptAir as unknown[])[at])) return;
  keptAir = now;
  sessionStorage.setItem(KEPT, JSON.stringify({ air: [...air], runs, played, selected, current }));
}
