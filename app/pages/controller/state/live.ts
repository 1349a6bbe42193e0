import { followRundown } from './aim.ts';
import { followShow, onPicture, onTrouble, readShow } from './air.ts';
import { keepTime } from './clockwork.ts';
import { askBeforeClosing } from './closing.ts';
import { watchContact } from './contact.ts';
import { followSwitchers } from './cuts.ts';
import { desk } from './desk.ts';
import { workForRows } from './desktopRows.ts';
import { followDiagnostics } from './diagnostics.ts';
import { onTypedOver } from './edits.ts';
import { socket } from './events.ts';
import { watchFiles } from './fileFaults.ts';
import { loadLook } from './look.ts';
import { rememberAim } from './memory.ts';
import { followMusic } from './music.ts';
import { followOutputs, hideTestPictures } from './outputs.ts';
import { forgetAwaited, onLate, prepareSelected } from './preparation.ts';
import { followBounds } from './recordBounds.ts';
import { beReady, followRemote } from './remote.ts';
import { loadRundown, onOpened, onRows } from './rows.ts';
import { followSelected, selectFirst } from './selection.ts';
import { followStage } from './stage.ts';
import { loadSwitchers } from './switcher.ts';
import { followAir } from './teamAir.ts';
import { keepTeamStage } from './teamStage.ts';
import { loadTemplates } from './templates.ts';

/** Connects the desk to the server; from here on it follows the server's events. */
export function goLive(): void {
  rememberAim();
  followRundown();
  followSelected();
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
  socket.on('playlist:typed-over', onTypedOver);
  socket.on('templates:updated', loadTemplates);
  socket.on('colors:change', loadLook);

  for (const event of ['update', 'update:render1', 'update:render2'] as const)
    socket.on(event, ({ ndiVideo }) => ndiVideo?.action === 'play' && forgetAwaited());
  socket.on('clear:all', () => {
    forgetAwaited();
    hideTestPictures();
  });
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
  void loadSwitchers();
  if (isOutdated) await readEverything();
  else beReady();
}
