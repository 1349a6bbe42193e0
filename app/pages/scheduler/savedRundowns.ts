import { type OpenRundown, titleOf } from '../../shared/rundown.ts';
import { get, post } from '../shared/api.ts';
import type { Rows } from './model.ts';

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

export async function readRundown(file: string): Promise<Rows> {
  return (await get<{ playlist: Rows }>(`/api/playlist/load?file=${encodeURIComponent(file)}`)).playlist;
}

/** A rundown of the schedule. */
export interface Planned {
  /** The account's setting that says which saved rundown it was opened as. */
  key: string;
  title: string;
  playlist: Rows;
}

const settingOf = (key: string) => `/api/settings/${key}`;

/** The saved rundown that it was opened as before, with all that was edited since. */
export async function findOpenedBefore(key: string): Promise<string | null> {
  const [{ value }, rundowns] = await Promise.all([get<{ value: string | null }>(settingOf(key)), listRundowns()]);
  return rundowns.some(({ file }) => file === value) ? value : null;
}

export const openEdited = (file: string) => post('/api/playlist/open', { file });

/** Each time a saved rundown of its own: nothing is written over. */
export async function openAnew({ key, title, playlist }: Planned): Promise<string> {
  const { file } = await post<{ file: string }>('/api/playlist/open', { title, playlist });
  await post(settingOf(key), { value: file });
  return file;
}
