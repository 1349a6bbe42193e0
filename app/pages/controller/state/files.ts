/*
 * Keeps the working rundown under a name of its own and swaps it for another. The desk holds the
 * open file's name and the titles, and the server keeps both as a setting. Changes are saved after
 * a short pause. Opening, beginning or showing another rundown first saves the current one, and
 * stops if that fails. New rows go through the server's import, and its answer is what the desk
 * shows.
 */
import { get, post } from '../../shared/api.ts';
import { fileFor, type Titles } from '../model/fileNames.ts';
import type { Row } from '../model/rundown.ts';
import { attempt, desk } from './desk.ts';
import { flushEdits, receive } from './rundown.ts';

/** The working rundown is the one that plays; a saved one is opened into it, and follows its changes from then on. */
const WORKING = 'Default.json';

/**
 * Stored as one setting. `file` is null while the rundown has no name; `titles` maps file names to
 * the titles people typed.
 */
interface OpenRundown {
  file: string | null;
  titles: Titles;
}

export async function listFiles(): Promise<string[]> {
  const files = await attempt('The saved rundowns could not be read', () => get<string[]>('/api/playlist/files'));
  return (files ?? []).filter((file) => file !== WORKING);
}

export async function loadOpenFile(): Promise<void> {
  const stored = await attempt('The name of the rundown could not be read', () =>
    get<{ value: OpenRundown | null }>('/api/settings/open_rundown'),
  );
  // A setting never stored gives no name and no titles, while a failed read leaves the desk as it
  // is.
  if (stored) desk.set({ file: stored.value?.file ?? null, titles: stored.value?.titles ?? {} });
}

/**
 * The desk changes at once, before the server answers. Without `titles` the known ones stay.
 */
function remember(file: string | null, titles: Titles = desk.get().titles): Promise<unknown> {
  desk.set({ file, titles });
  return post('/api/settings/open_rundown', { value: { file, titles } satisfies OpenRundown });
}

let saveTimer: ReturnType<typeof setTimeout> | undefined;

export function saveSoon(): void {
  // Each call starts the wait again: changes at 0, 300 and 600 ms lead to one save, at 1400 ms.
  clearTimeout(saveTimer);
  if (desk.get().file) saveTimer = setTimeout(save, 800);
}

/**
 * True also when there is no file to save to; false only when the server did not take it.
 * `keepCurrent` relies on that difference.
 */
async function save(): Promise<boolean> {
  clearTimeout(saveTimer);
  const { file, rows } = desk.get();
  if (!file) return true;
  const saved = await attempt('The rundown is not saved', () =>
    post('/api/playlist/save', { filename: file, playlist: rows.map(toStore) }),
  );
  if (saved) desk.set({ savedAt: Date.now() });
  return Boolean(saved);
}

/** Where a row stood is not part of what it is. */
const toStore = ({ itemId: _, position: __, ...row }: Row) => row;

export async function saveAs(title: string): Promise<void> {
  await flushEdits();
  const { titles } = desk.get();
  const file = fileFor(title, await listFiles(), titles);
  // The name has to be on the desk before `save`, which reads it from there and does nothing
  // without one.
  await attempt('The rundown is not saved', () => remember(file, { ...titles, [file]: title.trim() }));
  await save();
}

/** Nothing is lost when another rundown is opened: one without a name gets the day and time as its name. */
async function keepCurrent(): Promise<boolean> {
  await flushEdits();
  const { file, rows } = desk.get();
  // The Swedish format puts the year first, and 16 characters end at the minutes. The colon
  // becomes a full stop, so 14:05 reads 14.05. An empty rundown without a name is not kept.
  if (!file && rows.length) await saveAs(`Rundown ${new Date().toLocaleString('sv').slice(0, 16).replace(':', '.')}`);
  return save();
}

export async function openFile(file: string): Promise<void> {
  // If the current rundown could not be saved, it stays open.
  if (!(await keepCurrent())) return;
  await attempt('The rundown was not opened', async () => {
    const saved = await get<{ playlist: Row[]; newsSuitePalette: unknown }>(
      `/api/playlist/load?file=${encodeURIComponent(file)}`,
    );
    await replaceRows(saved.playlist, file, saved.newsSuitePalette);
  });
}

export async function newRundown(): Promise<void> {
  if (await keepCurrent()) await attempt('The rundown was not made', () => replaceRows([], null));
}

/** Rows that somebody else chose, such as an outside control system. */
export async function showRows(rows: Row[]): Promise<void> {
  if (await keepCurrent()) await attempt('The rundown was not shown', () => replaceRows(rows, null));
}

async function replaceRows(rows: Row[], file: string | null, newsSuitePalette?: unknown): Promise<void> {
  await remember(file);
  // Rows travel without `itemId` and `position`; the ones to work with come back in the answer.
  const { playlist } = await post<{ playlist: Row[] }>('/api/playlist/import', {
    playlist: rows.map(toStore),
    ...(newsSuitePalette ? { newsSuitePalette } : {}),
  });
  receive(playlist);
  // Marks, played rows and the time of saving belonged to the rundown before. The first row is
  // selected, or none if there are no rows.
  desk.set({ selected: playlist[0] ? String(playlist[0].id) : null, marked: [], played: {}, savedAt: null });
}

export const deleteFile = (file: string) =>
  attempt('The rundown was not deleted', () => post('/api/playlist/delete-file', { file }));
