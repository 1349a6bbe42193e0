/*
 * Turns an order into a finished film: the pictures go into a folder of this process, ffmpeg
 * encodes them into a half film, and that gets its final name. The abort signal closes the
 * browser, stops ffmpeg and is checked between the steps.
 */
import { basename, join, resolve } from 'node:path';
import { DisconnectedError } from '../../platform/browser/DevTools.ts';
import { placeNumbered } from '../../utils/files/onDisk.ts';
import { cancelled } from './cancelled.ts';
import { encodeH264, encodeProRes } from './encodeFilm.ts';
import { openExportFolder, removeLeftExports } from './exportFolder.ts';
import { type ExportSettings, settingsOf } from './exportSettings.ts';
import type { ExportOrder, ExportProgress } from './exportTypes.ts';
import type { FilmedGraphic } from './FilmedGraphic.ts';
import { filmEarth } from './filmEarth.ts';
import { filmName, halfFilmName, openHalfFilm } from './filmFile.ts';
import { filmGraphic } from './filmGraphic.ts';
import { Pictures } from './Pictures.ts';

/** Makes the film of a graphic and gives its path. What else it wrote goes with this process. */
export async function exportGraphic(
  order: ExportOrder,
  signal: AbortSignal,
  tell: (progress: ExportProgress) => void,
): Promise<string> {
  const settings = settingsOf(order);
  const { isEarth, width, height, baseName } = settings;
  const extension = isEarth ? 'mp4' : 'mov';
  const folder = resolve(settings.folder);
  const output = join(folder, halfFilmName(extension));
  await removeLeftExports();
  // Comes before the half film exists, as it notes that path: if this process is killed, a later
  // export finds both by the note.
  const frames = openExportFolder(output);
  await openHalfFilm(output);
  const pictures = new Pictures(frames, signal, tell);
  pictures.report(1, 'preparing', 'Starting isolated renderer');

  // The earth may bring its own rate, so the encoder takes the returned one, not that of the
  // settings.
  const fps = await takePictures(settings, pictures, signal);
  pictures.checkpoint();
  pictures.report(92, 'encoding', isEarth ? 'Encoding H.264 MP4' : 'Encoding ProRes 4444');
  await (isEarth ? encodeH264 : encodeProRes)({ frames, output, fps, width, height }, signal);
  pictures.checkpoint();
  const film = await placeNumbered(output, folder, `${filmName(baseName)}.${extension}`);
  pictures.report(100, 'complete', basename(film));
  console.log('[Recorder] Wrote', film);
  return film;
}

/** Gives their number a second. A cancel ends the browser, and whatever waits for it. */
async function takePictures(settings: ExportSettings, pictures: Pictures, signal: AbortSignal): Promise<number> {
  let graphic: FilmedGraphic | undefined;
  // Looks up `graphic` when called, as a fallback to screenshots opens a second one. An abort
  // before the first `onOpen` finds nothing to close; the checkpoint that follows `onOpen` then
  // throws.
  const close = () => graphic?.page.close();
  const onOpen = (opened: FilmedGraphic) => {
    graphic = opened;
  };
  signal.addEventListener('abort', close, { once: true });
  try {
    if (settings.isEarth) return await filmEarth(settings, pictures, onOpen);
    await filmGraphic(settings, pictures, onOpen);
    return settings.fps;
  } catch (error) {
    // Asked first, because closing the browser makes pending calls fail with errors of their own.
    if (signal.aborted) throw cancelled();
    if (error instanceof DisconnectedError) throw new Error('The browser ended before the film was drawn');
    throw error;
  } finally {
    await close();
  }
}
