/*
 * Reads the media sources and their films from the server, and keeps films in the drawing as
 * layers of type `video`. Adding a film and changing one both go through `change` and end in
 * `fitted`, which works out the durations anew. A path that skips it would leave the timeline at
 * its old length. Listings and lengths can take long, so they go through `slowly` with a patience
 * of a minute.
 */
import { withAdded, withChanged, withOrder } from '../../../../shared/designer/arrange.ts';
import { CANVAS, type DesignerDocument, type ReferenceVideo } from '../../../../shared/designer/document.ts';
import { withDurations } from '../../../../shared/designer/durations.ts';
import { newLayer } from '../../../../shared/designer/newLayer.ts';
import type { MediaClip, MediaDurationAnswer, MediaListingAnswer } from '../../../../shared/media.ts';
import { get, request } from '../../../shared/api.ts';
import { slowly } from '../../../shared/slowly.ts';
import { board, change, goTo, select } from '../state/board.ts';

export interface Source {
  id: number;
  name: string;
}

const ROOT = '/api/tricaster-connections';
const FOOTAGE_PATIENCE_MS = 60_000;

export const readSources = async () => (await get<{ connections: Source[] }>(ROOT)).connections;

/** The films of a source, the newest first. */
export async function readFilms({ id }: Source): Promise<MediaClip[]> {
  const answer = await slowly(
    () => request<MediaListingAnswer>(`${ROOT}/${id}/media`, { timeout: FOOTAGE_PATIENCE_MS }),
    id,
  );
  const films = answer.clips.filter(({ type }) => type === 'video');
  // Films without a time of change count as 0 and come last. The filter above made a new array, so
  // sorting in place leaves the answer as it was.
  return films.sort((one, other) => (other.changedAt ?? 0) - (one.changedAt ?? 0));
}

/** Lays a film under the drawing, to draw over it. The timeline gets its length. */
export async function addFilm(film: MediaClip): Promise<void> {
  const { connectionId, path, name, mediaId = '' } = film;
  // With `||`, a listed length of 0 is asked for again too. If the server doesn't know it either,
  // this throws before the drawing is touched, and the shelf shows the message.
  const seconds = film.duration || (await readLength(film));
  if (!seconds) throw new Error(`${name} doesn't tell how long it is.`);
  // The server counts in seconds, the drawing in milliseconds: 12.48 becomes 12480. Alpha is kept
  // from the start for paths that end in .mov, in any case of letters, and can be switched later.
  const referenceVideo: ReferenceVideo = {
    mediaId,
    connectionId: `${connectionId}`,
    path,
    filename: name,
    preserveAlpha: /\.mov$/i.test(path),
    sourceDuration: Math.round(seconds * 1000),
    start: 0,
    trimStart: 0,
    trimEnd: 0,
  };
  const look = { x: 0, y: 0, ...CANVAS, roundness: 0 };
  // Made before the change, so that its id is at hand for the order and the selection below.
  const layer = newLayer(board.get().document, 'video', look, { name: name.slice(0, 80), referenceVideo });
  change((document) => fitted(withOrder(withAdded(document, layer), [layer.id], null)));
  // The document is read again here, as the change above may have given it other durations.
  goTo(board.get().document.durations.start);
  board.set({ tool: 'select' });
  select(layer.id);
}

/**
 * In seconds, with 0 for a length that isn't known.
 */
async function readLength({ connectionId, path }: MediaClip): Promise<number> {
  const address = `${ROOT}/${connectionId}/duration`;
  const ask = () => request<MediaDurationAnswer>(address, { body: { path }, timeout: FOOTAGE_PATIENCE_MS });
  return (await slowly(ask, connectionId)).duration ?? 0;
}

/**
 * Merges the values into the film, and leaves a layer without one as it is. The last argument is
 * made of the id and the names of the values, such as "a1 trimStart": the same for repeated edits
 * of one value, another for the next value or layer.
 */
export function setFilm(id: string, values: Partial<ReferenceVideo>): void {
  change(
    (document) =>
      fitted(
        withChanged(document, [id], (layer) =>
          layer.referenceVideo ? { ...layer, referenceVideo: { ...layer.referenceVideo, ...values } } : layer,
        ),
      ),
    `${id} ${Object.keys(values)}`,
  );
}

/** Films set the length of the timeline. */
const fitted = (document: DesignerDocument) => withDurations(document, document.durations);
