import {
  AIR,
  type AirReport,
  type AirTrouble,
  type GraphicCommand,
  PICTURE,
  type PictureReport,
  type RenderTarget,
} from '../../../shared/protocol.ts';
import { desktop } from '../../shared/desktop.ts';
import { deckOf } from '../model/deck.ts';
import { SETTLED_MS } from '../model/report.ts';
import { keyOf } from '../model/rundown.ts';
import { linesIn, rowIn } from '../model/scene.ts';
import { onCleared, onClipStarted, onCommand, onEndedItself, onTrouble } from './air.ts';
import { keepTime } from './clockwork.ts';
import { askBeforeClosing } from './closing.ts';
import { watchContact } from './contact.ts';
import { desk, note } from './desk.ts';
import { followDiagnostics } from './diagnostics.ts';
import { socket } from './events.ts';
import { followHand, onRemote } from './hand.ts';
import { loadLook } from './look.ts';
import { watchFiles } from './lostFiles.ts';
import { recallShow, rememberShow } from './memory.ts';
import { followMusic } from './music.ts';
import { followOutputs, hideTestPictures } from './outputs.ts';
import { perform, play, press } from './playout.ts';
import { forgetAwaited, onLate, prepareSelected } from './preparation.ts';
import { followBounds } from './recordBounds.ts';
import { onConnected, onPicture, onReport, onUnseen } from './reports.ts';
import { loadRundown, onOpened, onRows, openRundown } from './rows.ts';
import { moveSelected } from './rundown.ts';
import { followTimelines } from './runs.ts';
import { select, selectBy } from './selection.ts';
import { followStage } from './stage.ts';
import { keepTeamStage } from './teamStage.ts';
import { loadTemplates } from './templates.ts';

/** Connects the desk to the server; from here on it follows the server's events. */
export function goLive(): void {
  rememberShow();
  keepTime();
  socket.on('connect', () => {
    desk.set({ connected: true });
    recallShow(onConnected);
    isOutdated = true;
    readEverything();
  });
  socket.on('disconnect', () => desk.set({ connected: false }));
  void watchContact(() => {
    void readEverything();
    // Where nobody remembers the show, the outputs have told what they show by then.
    setTimeout(() => desk.set({ isAware: true }), SETTLED_MS);
  });

  socket.on('playlist:open', onOpened);
  socket.on('playlist:update', onRows);
  socket.on('templates:updated', loadTemplates);
  socket.on('colors:change', loadLook);

  const relayed: [string, RenderTarget][] = [
    ['update', 'both'],
    ['update:render1', 1],
    ['update:render2', 2],
  ];
  for (const [event, target] of relayed) {
    socket.on(event, (command: GraphicCommand) => {
      if (command.ndiVideo?.action === 'play') forgetAwaited();
      onCommand(command, target);
    });
  }
  socket.on('clear:all', () => {
    forgetAwaited();
    onCleared();
    hideTestPictures();
  });
  socket.on('template:size', (news: AirReport | AirTrouble | PictureReport) => {
    if (news.itemId === PICTURE) onPicture(news);
    else if (news.itemId === AIR && 'graphics' in news) onReport(news);
    else if (news.itemId === AIR && 'trouble' in news) {
      if (news.isUnseen) onUnseen(news.row);
      (news.isLate ? onLate : onTrouble)(news);
    }
  });
  desktop?.onNdiMediaStarted(({ sourceId }) => onClipStarted(sourceId));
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
  askBeforeClosing();
  void watchFiles();
  prepareSelected();
  followBounds();
  followHand();
  followTimelines();
  followOutputs();
  followMusic();
  followDiagnostics();
  followStage();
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
  const { rows, selected, air } = desk.get();
  const isThere = linesIn(rows).some(({ key }) => key === selected) || air.has(selected ?? '');
  if (rows[0] && !isThere) select(keyOf(rows[0]));
  if (isOutdated) await readEverything();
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
  if (rowIn(desk.get(), key)) play(key);
  else note('An outside control asked for a graphic that is not in this rundown');
}
