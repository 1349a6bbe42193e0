/*
 * Turns clips into tracks of the player's list. A clip from a media source goes straight through
 * add; files from elsewhere are uploaded into a local source, found again in its fresh listing and
 * then take the same way.
 */
import type { MediaClip } from '../../../shared/media.ts';
import type { MediaUploadAnswer } from '../../../shared/mediaLibrary.ts';
import { inferMediaType } from '../../../shared/mediaType.ts';
import { upload } from '../../shared/api.ts';
import { addressOf, type Connection, connections } from '../../shared/media/connections.ts';
import { lengthIn, lengths, measure } from '../../shared/media/lengths.ts';
import { library } from '../../shared/media/library.ts';
import { media, reloadSource } from '../../shared/media/media.ts';
import { isOwnPool } from '../../shared/media/pool.ts';
import { attempt, note, unsay } from '../../shared/notices.ts';
import { slowly } from '../../shared/slowly.ts';
import { trackOf } from '../model/tracks.ts';
import { addTracks, changeTrack } from './player.ts';

/** The list goes on by itself, for which it needs the length. */
export function add(file: MediaClip, before?: string): void {
  const track = trackOf(file, library.get().known, lengthIn(lengths.get(), file));
  addTracks([track], before);
  // The track is in the list before its length is known. The length is set by key, since the track
  // may have another place by the time measuring ends.
  if (!track.seconds) void measure(file).then((seconds) => changeTrack(track.key, { seconds }));
}

/** The outputs play from media sources only: files from elsewhere on this computer are copied into one first. */
export async function bringIn(files: readonly File[], before?: string): Promise<void> {
  const { list } = connections.get();
  // The own pool is preferred, then the first local folder; sources of other types aren't used.
  const source = list.find(isOwnPool) ?? list.find(({ sourceType }) => sourceType === 'local_folder');
  // The name alone decides whether a file is a sound; its content isn't read.
  const sounds = files.filter(({ name }) => inferMediaType(name) === 'audio');
  if (!source) note('Files need a folder: add one in the controller, under Set up, Connections.');
  else if (!sounds.length) note('The player takes sound files only.');
  else for (const file of sounds) await copyInto(source, file, before);
}

async function copyInto({ id, name }: Connection, file: File, before: string | undefined): Promise<void> {
  const says = `Copying ${file.name} to ${name}`;
  note(says);
  const answer = await attempt(`${file.name} was not copied`, () =>
    slowly(() => upload<MediaUploadAnswer>(`${addressOf(id)}/media-library/upload`, { folder: '', files: file })),
  );
  // Without an answer there is nothing to look for, and the loop in bringIn goes on to the next
  // file.
  if (!answer) return;
  // The clips below are read from the listing, so it has to be loaded anew first or the copied
  // file wouldn't be in it.
  await reloadSource(id);
  const paths = answer.items.map(({ path }) => path);
  const { clips = [] } = media.get().told[id]?.listing ?? {};
  for (const clip of clips) if (paths.includes(clip.path)) add(clip, before);
  // The notice is taken back by its text, which therefore has to be the same string as above.
  unsay(says);
}
