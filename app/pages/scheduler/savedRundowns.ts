import { type OpenRundown, titleOf } from '../../shared/rundown.ts';
import { get, post } from '../shared/api.ts';
import type { Block } from './model.ts';

export interface SavedRundown {
  file: string;
  title: string;
}

export async function listRundowns(): Promise<SavedRundown[]> {
  const [files, { value }] = await Promise.all([
    get<string[]>('/api/playlist/files'),
    get<{ value: OpenRundown | null }>('/api/settings/open_rundown'),
  ]);
  const titles = { ...value?.titles, 'Default.json': 'On the desk now' };
  return files.map((file) => ({ file, title: titleOf(file, titles) }));
}

const bookedAs = ({ id }: Pick<Block, 'id'>) => `/api/settings/booking-${id}`;

/** The saved rundown that a booking was opened as before, with all that was edited since. */
export async function findOpenedBefore(block: Pick<Block, 'id'>): Promise<string | null> {
  const [{ value }, rundowns] = await Promise.all([get<{ value: string | null }>(bookedAs(block)), listRundowns()]);
  return rundowns.some(({ file }) => file === value) ? value : null;
}

export const openEdited = (file: string) => post('/api/playlist/open', { file });

/** Each time a saved rundown of its own: nothing is written over. */
export async function openAsBooked(block: Block): Promise<string> {
  const { name, dateKey, startTime, playlist } = block;
  const title = [name || 'Booking', dateKey, startTime?.replace(':', '.')].filter(Boolean).join(' ');
  const { file } = await post<{ file: string }>('/api/playlist/open', { title, playlist });
  await post(bookedAs(block), { value: file });
  return file;
}
