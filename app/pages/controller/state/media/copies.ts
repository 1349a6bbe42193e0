import type {
  CopyAction,
  CopyRequest,
  CopySpaceAnswer,
  CopyState,
  CopyStatus,
  CopyStatusAnswer,
  RundownCopies,
} from '../../../../shared/mediaCopies.ts';
import { get, post } from '../../../shared/api.ts';
import type { MediaFile } from '../../../shared/clipPicture.ts';
import { inOrder } from '../../../shared/inOrder.ts';
import { addressOf } from '../../../shared/media/connections.ts';
import { fileKey } from '../../../shared/media/files.ts';
import { attempt } from '../../../shared/notices.ts';
import { sleep } from '../../../shared/sleep.ts';
import { createStore } from '../../../shared/store.ts';

type File = Pick<MediaFile, 'connectionId' | 'path'>;
/** With the name that its source has for it. */
export type CopiedFile = File & { name: string };

interface Copies {
  /** How far the copies on this computer are, by `fileKey`, of files that somebody has looked at. */
  files: Readonly<Record<string, CopyStatus>>;
  /** The room that all of them take. */
  space: Omit<CopySpaceAnswer, 'success'> | null;
  /** All files of the rundown, as they were last fetched together. */
  rundown: RundownCopies | null;
}

export const copies = createStore<Copies>({ files: {}, space: null, rundown: null });

export const LOOK_MS = 1000;
const SETTLED: readonly CopyState[] = ['missing', 'paused', 'stopped', 'complete', 'failed'];
const followed = new Set<string>();

const keep = (file: File, { success: _, ...status }: CopyStatusAnswer) =>
  copies.set({ files: { ...copies.get().files, [fileKey(file)]: status } });

const addressIn = ({ connectionId }: File) => `${addressOf(connectionId)}/record-cache`;

const addressOfCopy = (file: File) => `${addressIn(file)}?${new URLSearchParams({ path: file.path })}`;

/** Finds out whether a file has a copy here, and goes on looking while it is on its way. */
export async function followCopy(file: File): Promise<void> {
  const key = fileKey(file);
  if (followed.has(key)) return;
  followed.add(key);
  for (;;) {
    const answer = await get<CopyStatusAnswer>(addressOfCopy(file)).catch(() => null);
    if (answer) keep(file, answer);
    if (!answer || SETTLED.includes(answer.state)) break;
    await sleep(LOOK_MS);
  }
  followed.delete(key);
}

/** Many files come into sight at once: they ask one after the other, and only those that are still seen. */
const road = inOrder();

export const lookForCopy = (file: File, isWanted: () => boolean) =>
  road(async () => {
    if (!isWanted() || copies.get().files[fileKey(file)]) return;
    const answer = await get<CopyStatusAnswer>(addressOfCopy(file)).catch(() => null);
    if (answer) keep(file, answer);
    if (answer && !SETTLED.includes(answer.state)) void followCopy(file);
  });

/** `fetch` begins, `reload` replaces the copy that is here. */
export async function orderCopy(file: CopiedFile, order: CopyAction | 'fetch' | 'reload'): Promise<void> {
  const { path, name } = file;
  const body: CopyRequest =
    order === 'fetch' || order === 'reload'
      ? { path, background: true, ...(order === 'reload' && { reload: true }) }
      : { path, action: order };
  const answer = await attempt(`${name} was not fetched`, () => post<CopyStatusAnswer>(addressIn(file), body));
  if (answer) keep(file, answer);
  await followCopy(file);
}
