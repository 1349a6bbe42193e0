import { AIR, type AirTrouble, type GraphicCommand, PICTURE, type PictureReport } from '../../../shared/protocol.ts';
import { desktop } from '../../shared/desktop.ts';
import { steady } from '../../shared/steady.ts';
import { aimAt } from '../model/aim.ts';
import { deckOf } from '../model/deck.ts';
import { rowIn } from '../model/scene.ts';
import { atHand, followRundown } from './aim.ts';
import { followShow, onPicture, onTrouble, readShow } from './air.ts';
import { keepTime } from './clockwork.ts';
import { askBeforeClosing } from './closing.ts';
import { watchContact } from './contact.ts';
import { desk, note } from './desk.ts';
import { followDiagnostics } from './diagnostics.ts';
import { socket } from './events.ts';
import { followHand, onRemote } from './hand.ts';
import { loadLook } from './look.ts';
import { watchFiles } from './lostFiles.ts';
import { rememberAim } from './memory.ts';
import { followMusic } from './music.ts';
import { followOutputs, hideTestPictures } from './outputs.ts';
import { perform, play } from './playout.ts';
import { forgetAwaited, onLate, prepareSelected } from './preparation.ts';
import { followBounds } from './recordBounds.ts';
import { loadRundown, onOpened, onRows, openRundown } from './rows.ts';
import { moveSelected } from './rundown.ts';
import { selectBy, selectFirst } from './selection.ts';
import { followStage } from './stage.ts';
import { followAir } from './teamAir.ts';
import { keepTeamStage } from './teamStage.ts';
import { loadTemplates } from './templates.ts';

/** Connects the desk to the server; from here on it follows the server's events. */
export function goLive(): void {
  rememberAim();
  followRundown();
  followShow();
  keepTime();
  socket.on('connect', () => {
    desk.set({ connected: true });
    isOutdated = true;
    readEverything();
  });
  socket.on('disconnect', () => desk.set({ connected: false }));
  void watchContact(readEverything, () => socket.connected || readShow());

  socket.on('playlist:open', onOpened);
  socket.on('playlist:update', onRows);
  socket.on('templates:updated', loadTemplates);
  socket.on('colors:change', loadLook);

  for (const event of ['update', 'update:render1', 'update:render2'])
    socket.on(event, ({ ndiVideo }: GraphicCommand) => ndiVideo?.action === 'play' && forgetAwaited());
  socket.on('clear:all', () => {
    forgetAwaited();
    hideTestPictures();
  });
  socket.on('template:size', (news: AirTrouble | PictureReport) => {
    if (news.itemId === PICTURE) onPicture(news);
    else if (news.itemId === AIR && 'trouble' in news) (news.isLate ? onLate : onTrouble)(news);
  });

  onRemote('control:play', toggle);
  onRemote('control:toggle', toggle);
  onRemote('control:stop', takeOutNow);
  onRemote('control:next', () => selectBy(1, false));
  onRemote('control:previous', () => selectBy(-1, false));
  onRemote('control:move-up', () => moveSelected(-1));
  onRemote('control:move-down', () => moveSelected(1));
  onRemote('torvaconnect:load-playlist', ({ playlistId }: { playlistId: number }) =>
    openRundown('The rundown was not opened', { playlistId }),
  );
  onRemote('torvaconnect:play-item', ({ itemId }: { itemId: number }) => playNamed(String(itemId)));
  askBeforeClosing();
  void watchFiles();
  prepareSelected();
  followBounds();
  followHand();
  followOutputs();
  followMusic();
  followDiagnostics();
  followStage();
  if (desktop) followAir();
  keepTeamStage();
}

let isReading = false;
/** Nobody told this page of what changed before its event channel opened. */
let isOutdated = false;

async function readEverything(): Promise<void> {
  if (isReading) return;
  isReading = true;
  isOutdated = false;
  await Promise.all([loadTemplates(), loadLook()]);
  // Whoever sees a row may play it at once: with its colours and logos.
  await loadRundown();
  isReading = false;
  selectFirst();
  if (isOutdated) await readEverything();
}

/** One key of a Stream Deck plays the selected row in, and takes it out: whatever is there when it calls. */
function toggle(): void {
  const now = atHand();
  const scene = { ...now, aim: aimAt(now, steady()) };
  const isOn = scene.selected && (scene.air.has(scene.selected) || scene.runs[scene.selected.replace('group:', '')]);
  const { act } = deckOf(scene)[isOn ? 'out' : 'in'];
  if (act) perform(act);
}

/** What is selected goes out, else what came last. */
function takeOutNow(): void {
  const now = atHand();
  const { act } = deckOf({ ...now, aim: aimAt({ ...now, current: now.latest }, steady()) }).out;
  if (act) perform(act);
}

function playNamed(key: string): void {
  if (rowIn(desk.get(), key)) play(key);
  else note('An outside control asked for a graphic that is not in this rundown');
}
