/*
 * Turns away files whose names don't tell a media type and sends the others to a source by
 * XMLHttpRequest. Each accepted file gets an entry in the store at once, while its request waits
 * its turn on one shared road. Progress events fill in the entry's part, and the entry goes when
 * the upload has ended or is cancelled. Failures become notices, so callers get nothing back.
 */
import { inferMediaType } from '../../../../shared/mediaType.ts';
import { ApiError } from '../../../shared/api.ts';
import { inOrder } from '../../../shared/inOrder.ts';
import { addressOf, connections } from '../../../shared/media/connections.ts';
import { isAsset } from '../../../shared/media/files.ts';
import { attempt, note, say } from '../../../shared/notices.ts';
import { slowly } from '../../../shared/slowly.ts';
import { createStore } from '../../../shared/store.ts';

export interface Upload {
  id: number;
  name: string;
  /** From 0 to 1; null while it waits. */
  part: number | null;
  cancel: () => void;
}

/** Files that are on their way from this computer into a source. */
export const uploads = createStore<{ list: readonly Upload[] }>({ list: [] });

/** One file after the other: pictures and lengths need the other roads. */
const road = inOrder();
let last = 0;

/** What isn't media would never be listed, so it stays where it is. */
export function uploadFiles(connectionId: number, folder: string, files: readonly File[]): void {
  const isMedia = ({ name }: File) => inferMediaType(name) !== 'media';
  for (const file of files.filter(isMedia)) void upload(connectionId, folder, file);
  const others = files.filter((file) => !isMedia(file)).map(({ name }) => name);
  if (!others.length) return;
  // With five such files the text names three and ends in "and 2 more".
  const text = `Only video, sound and pictures can be uploaded, not ${others.slice(0, 3).join(', ')}`;
  say({ text: others.length > 3 ? `${text} and ${others.length - 3} more` : text, problem: true });
}

async function upload(connectionId: number, folder: string, file: File): Promise<void> {
  const id = ++last;
  const { name } = file;
  const isForLibrary = connections.get().list.some((source) => source.id === connectionId && isAsset(source));
  const sending = new XMLHttpRequest();
  let isCancelled = false;
  const cancel = () => {
    // Aborting a request that is not open yet does nothing, so this flag is what keeps a waiting
    // file from being sent when its turn comes.
    isCancelled = true;
    sending.abort();
    // Has to be read before the entry is removed. A part of 1 means that all bytes went out,
    // though the server's answer is still due.
    const hasArrived = uploads.get().list.some((each) => each.id === id && each.part === 1);
    if (isForLibrary && hasArrived) note(`${name} was cancelled: a part of it may remain in the library`);
    remove(id);
  };
  uploads.set({ list: [...uploads.get().list, { id, name, part: null, cancel }] });
  sending.upload.onprogress = ({ loaded, total }) => tell(id, loaded / total);
  await road(async () => {
    if (isCancelled) return;
    const form = new FormData();
    form.append('folder', isForLibrary ? '' : folder);
    form.append('files', file);
    await attempt(`${name} was not uploaded`, () =>
      slowly(
        async () => isCancelled || send(sending, `${addressOf(connectionId)}/media-library/upload`, form),
        'files',
      ),
    );
  });
  remove(id);
}

const remove = (id: number) => uploads.set({ list: uploads.get().list.filter((each) => each.id !== id) });
const tell = (id: number, part: number) =>
  uploads.set({ list: uploads.get().list.map((each) => (each.id === id ? { ...each, part } : each)) });

/** Only this kind of request tells how far it is. */
function send(request: XMLHttpRequest, address: string, form: FormData): Promise<void> {
  return new Promise((resolve, reject) => {
    // This also runs for refusals such as 404 or 500, so the status has to decide.
    request.onload = () => {
      if (request.status < 300) return resolve();
      reject(new ApiError(request.response?.error ?? `The server answered ${request.status}`, request.status));
    };
    request.onerror = () => reject(new ApiError('The server is away', 0));
    // A cancelled upload counts as done: there is no failure to tell, and the road goes on to the
    // next file.
    request.onabort = () => resolve();
    request.open('POST', address);
    request.responseType = 'json';
    request.send(form);
  });
}
