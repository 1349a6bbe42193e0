import { get, post } from '../../../shared/api.ts';
import { attempt } from '../../../shared/notices.ts';
import { desk } from '../desk.ts';
import { flushEdits } from './edits.ts';
import { openRundown } from './rows.ts';
import { send } from './server.ts';

/** The rundown on the desk is listed as well. */
const WORKING = 'Default.json';

export async function listFiles(): Promise<string[]> {
  const files = await attempt('The saved rundowns could not be read', () => get<string[]>('/api/playlist/files'));
  return (files ?? []).filter((file) => file !== WORKING);
}

export const openFile = (file: string) => openRundown('The rundown was not opened', { file });
export const newRundown = () => openRundown('The rundown was not made', { file: null });

/**
 * The rundown goes on under this name; one that has it already is replaced only if the operator said so. Every
 * controller hears of the name, also this one.
 */
export async function saveAs(title: string, replace: boolean): Promise<void> {
  const { turn } = desk.get();
  await flushEdits();
  await attempt('The rundown is not saved', () => send('save-as', { title, replace }, { turn }));
}

export const deleteFile = (file: string) =>
  attempt('The rundown was not deleted', () => post('/api/playlist/delete-file', { file }));
