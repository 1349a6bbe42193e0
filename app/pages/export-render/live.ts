/*
 * Keeps the export page in step with the server. One socket brings changes of the rundown,
 * templates, look and palette; each event goes to the loader or handler that refreshes its store.
 * The palette and the flag that it has been read live in `news`, while unfinished films are taken
 * up again and guarded against closing the window.
 */
import { defaults, type NewsSuitePalette } from '../../shared/newsSuitePalette.ts';
import { desk } from '../controller/state/desk.ts';
import { loadLook } from '../controller/state/look.ts';
import { loadRundown, onOpened, onRows } from '../controller/state/rundown/rows.ts';
import { loadTemplates } from '../controller/state/templates.ts';
import { get } from '../shared/api.ts';
import { holdWithNote } from '../shared/closingNote.ts';
import { desktop } from '../shared/desktop.ts';
import { followExportedRow } from '../shared/exportWindow.ts';
import { tellLoss } from '../shared/losses.ts';
import { attempt } from '../shared/notices.ts';
import { openSocket } from '../shared/socket.ts';
import { createStore } from '../shared/store.ts';
import { films, resumeExport, unfetched, waiting } from './exports.ts';

interface News {
  /** The colours of the news graphics in this rundown. */
  palette: NewsSuitePalette;
  /** It has been read once how graphics look. */
  isKnown: boolean;
}

export const news = createStore<News>({ palette: defaults(), isKnown: false });

/** The rundown on the desk as it is now, and the film that is being made. */
export function goLive(): void {
  const socket = openSocket();
  socket.on('connect', () => {
    void Promise.all([loadTemplates(), loadRundown()]);
    // The flag waits until both reads have resolved, so a reader can tell the starting defaults
    // from a finished first read.
    void Promise.all([loadLook(), loadPalette()]).then(() => news.set({ isKnown: true }));
  });
  socket.on('playlist:open', onOpened);
  socket.on('playlist:update', onRows);
  socket.on('templates:updated', loadTemplates);
  socket.on('colors:change', loadLook);
  socket.on('news-suite-package:change', loadPalette);
  followExportedRow((selected) => desk.set({ selected }));
  resumeExport();
  holdWithNote(lossOf, [films]);
  tellLoss(lossOf, [films]);
}

async function loadPalette(): Promise<void> {
  const answer = await attempt('The colours of the news graphics could not be read', () =>
    get<{ colours: NewsSuitePalette }>('/api/settings/news-suite-package'),
  );
  // Without an answer the store keeps the palette it had, at first the defaults.
  if (answer) news.set({ palette: answer.colours });
}

/**
 * An empty text means that nothing would be lost. Waiting exports come before films not
 * downloaded, which count only outside the desktop app.
 */
function lossOf(): string {
  const { length } = waiting();
  if (!length) return !desktop && unfetched().length ? 'A film was not downloaded yet.' : '';
  const what = length === 1 ? 'An export still waits' : `${length} exports still wait`;
  return `${what}. Closing this window ends that.`;
}
