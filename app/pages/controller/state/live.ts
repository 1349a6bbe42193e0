/*
 * Starts everything that keeps the desk in step with the server, and reads its whole state
 * whenever the event channel opens. `goLive` first sets up what follows the desk and the show,
 * then the socket's handlers, then the remaining parts. The reading runs one at a time, with two
 * flags shared between it and the connect handler to tell whether it must be repeated.
 */
import { followRundown } from './air/aim.ts';
import { followShow, onPicture, onTrouble, readShow } from './air/air.ts';
import { keepTime } from './air/clockwork.ts';
import { followSwitchers } from './air/cuts.ts';
import { workForRows } from './air/desktopRows.ts';
import { beReady, followRemote } from './air/remote.ts';
import { followAir } from './air/teamAir.ts';
import { askBeforeClosing } from './closing.ts';
import { watchContact } from './contact.ts';
import { desk } from './desk.ts';
import { followMusic } from './devices/music.ts';
import { followOutputs, hideTestPictures } from './devices/outputs.ts';
import { followStage, tellRundown } from './devices/stage.ts';
import { followConnections, loadSwitchers } from './devices/switcher.ts';
import { followDiagnostics } from './diagnostics.ts';
import { socket } from './events.ts';
import { loadLook } from './look.ts';
import { forgetAwaited, onLate, prepareSelected } from './media/preparation.ts';
import { followBounds } from './media/recordBounds.ts';
import { watchFiles } from './media/rowFiles.ts';
import { keepTeamStage } from './people/teamStage.ts';
import { onTypedOver } from './rundown/edits.ts';
import { rememberAim } from './rundown/memory.ts';
import { loadRundown, onOpened, onRows } from './rundown/rows.ts';
import { followSelected, selectFirst } from './rundown/selection.ts';
import { speakOfDesk } from './spoken.ts';
import { loadTemplates } from './templates.ts';

/** Connects the desk to the server; from here on it follows the server's events. */
export function goLive(): void {
  rememberAim();
  followRundown();
  followSelected();
  speakOfDesk();
  followShow();
  keepTime();
  socket.on('connect', () => {
    desk.set({ connected: true });
    // Set before the call, because a reading that is under way makes that call return at once; the
    // flag then has it read once more.
    isOutdated = true;
    readEverything();
  });
  socket.on('disconnect', () => desk.set({ connected: false }));
  // The second function asks the server for the show only while the socket is not connected.
  void watchContact(readEverything, () => socket.connected || readShow());

  socket.on('playlist:open', onOpened);
  socket.on('playlist:update', onRows);
  socket.on('playlist:typed-over', onTypedOver);
  socket.on('templates:updated', loadTemplates);
  socket.on('colors:change', loadLook);

  // A play on any of the three channels ends the waiting for what was awaited; other actions on
  // them are passed over.
  for (const event of ['update', 'update:render1', 'update:render2'] as const)
    socket.on(event, ({ ndiVideo }) => ndiVideo?.action === 'play' && forgetAwaited());
  socket.on('clear:all', () => {
    forgetAwaited();
    hideTestPictures();
  });
  // One event carries several kinds of news, told apart by their fields. Those with neither field,
  // such as the word of which controller is in hand, are ignored here.
  socket.on('template:size', (news) => {
    if ('isPainted' in news) onPicture(news);
    else if ('trouble' in news) (news.isLate ? onLate : onTrouble)(news);
  });

  askBeforeClosing();
  void watchFiles();
  prepareSelected();
  followBounds();
  followRemote();
  followOutputs();
  followMusic();
  followDiagnostics();
  followStage();
  followAir();
  workForRows();
  followSwitchers();
  followConnections();
  keepTeamStage();
}

let isReading = false;
/** Nobody told this page of what changed before its event channel opened. */
let isOutdated = false;

async function readEverything(): Promise<void> {
  // Whoever calls during a reading gets no wait for its end.
  if (isReading) return;
  isReading = true;
  isOutdated = false;
  // Both have to be there before the rundown is loaded, so these two run side by side and the rows
  // come after.
  await Promise.all([loadTemplates(), loadLook()]);
  // Whoever sees a row may play it at once: with its colours and logos.
  await loadRundown();
  // Must be false before the repeat below, or that call would return at once and nothing would be
  // read.
  isReading = false;
  selectFirst();
  void loadSwitchers();
  // If the channel opened again during the loading, the flag is true once more and all is read
  // anew. `beReady` is reached only by a reading that no new connection has overtaken.
  if (isOutdated) return readEverything();
  beReady();
  void tellRundown(); // somebody may have chosen a row meanwhile
}
