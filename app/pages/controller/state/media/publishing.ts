/*
 * Sends the files of the rundown's clips to one connection in a single request. `publishMedia`
 * sets `to` for as long as that runs, then clears it and stores the outcome in `said`, which stays
 * null after a failure.
 */
import type { PublishAnswer, PublishRequest } from '../../../../shared/mediaLibrary.ts';
import { ApiError, request } from '../../../shared/api.ts';
import type { Connection } from '../../../shared/media/connections.ts';
import { fileKey } from '../../../shared/media/files.ts';
import { attempt } from '../../../shared/notices.ts';
import { slowly } from '../../../shared/slowly.ts';
import { createStore } from '../../../shared/store.ts';
import { clipIn } from '../../model/clip.ts';
import { type Row, typeOf } from '../../model/rundown.ts';
import { desk } from '../desk.ts';

interface Publishing {
  /** Where the media are being sent. */
  to: string | null;
  /** What came of it the last time. */
  said: { to: string; done: number; missing: PublishAnswer['missing'] } | null;
}

export const publishing = createStore<Publishing>({ to: null, said: null });

const COPY_MS = 24 * 60 * 60 * 1000;
const ROUTE = '/api/tricaster-connections/media-library/publish-playlist';

/** Puts the media of the open rundown where other playout machines reach them. */
export async function publishMedia({ id, name: to }: Connection): Promise<void> {
  const clips = desk.get().rows.filter((row) => typeOf(row) === 'clip');
  // A file that several rows play is sent once, with the name and media id of the last of them:
  // rows A, B, A give two files.
  const files = new Map(clips.map((row) => [fileKey(clipIn(row)), fileOf(row)]));
  const body: PublishRequest = { files: [...files.values()], targetConnectionIds: [id] };
  publishing.set({ to, said: null });
  const answer = await attempt('The media were not sent', () => slowly(() => publish(body), 'files'));
  publishing.set({ to: null });
  if (!answer) return;
  const { published, available, missing } = answer;
  // Both kinds count as done: 3 published and 2 available give 5.
  publishing.set({ said: { to, done: published.length + available.length, missing } });
}

function fileOf(row: Row): NonNullable<PublishRequest['files']>[number] {
  const { connectionId, path, name } = clipIn(row);
  return { connectionId, path, name, mediaId: String(row.mediaId ?? '') };
}

/** Some that could not be sent are no failure of the others. */
const publish = (body: PublishRequest) =>
  request<PublishAnswer>(ROUTE, { body, timeout: COPY_MS }).catch((error) => {
    // A conflict that carries an answer becomes a normal result, so `publishMedia` can still store
    // what is missing. One without an answer is thrown on and counts as a failure of the whole.
    if (error instanceof ApiError && error.status === 409 && error.answer) return error.answer as PublishAnswer;
    throw error;
  });
