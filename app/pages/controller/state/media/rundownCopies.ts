import type { RundownCopiesAnswer, RundownCopiesRequest } from '../../../../shared/mediaCopies.ts';
import { get, post } from '../../../shared/api.ts';
import { fileKey } from '../../../shared/media/files.ts';
import { attempt } from '../../../shared/notices.ts';
import { sleep } from '../../../shared/sleep.ts';
import { clipIn } from '../../model/clip.ts';
import { typeOf } from '../../model/rundown.ts';
import { desk } from '../desk.ts';
import { type CopiedFile, copies, followCopy, LOOK_MS } from './copies.ts';
import { readSpace } from './copySpace.ts';

const RUNDOWN = '/api/tricaster-connections/media-cache/sync';
const keepRundown = (rundown: RundownCopiesAnswer) => rundown.state !== 'idle' && copies.set({ rundown });
let isFollowing = false;

/** How far the files are that were fetched together; goes on looking until they are all here. */
export async function followRundown(): Promise<void> {
  if (isFollowing) return;
  isFollowing = true;
  for (let seen = 0; ; ) {
    const answer = await get<RundownCopiesAnswer>(RUNDOWN).catch(() => null);
    if (answer) keepRundown(answer);
    if (answer && answer.state !== 'idle') {
      // They come in the order of the rundown: those that came since, and the one that is on its way.
      for (const file of filesOfRundown().slice(seen, answer.completed + 1)) void followCopy(file);
      seen = answer.completed;
    }
    if (answer?.state !== 'queued' && answer?.state !== 'downloading') break;
    await sleep(LOOK_MS);
  }
  isFollowing = false;
  void readSpace();
}

/** Each of its files once. */
function filesOfRundown(): CopiedFile[] {
  const clips = desk
    .get()
    .rows.filter((row) => typeOf(row) === 'clip')
    .map(clipIn);
  return [...new Map(clips.map((clip) => [fileKey(clip), clip])).values()];
}

export async function fetchRundown(): Promise<void> {
  const items = filesOfRundown().map(({ connectionId, path, name }) => ({ connectionId, path, name }));
  const body: RundownCopiesRequest = { items };
  const answer = await attempt('The files were not fetched', () => post<RundownCopiesAnswer>(RUNDOWN, body));
  if (answer) keepRundown(answer);
  await followRundown();
}
