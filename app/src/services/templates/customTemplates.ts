import { randomBytes } from 'node:crypto';
import { existsSync, realpathSync, renameSync, statSync } from 'node:fs';
import { cp, mkdir, rm } from 'node:fs/promises';
import { basename, join, sep } from 'node:path';
import { setImmediate } from 'node:timers/promises';
import { isUploaded, manifestOf, placeOf } from '../../../shared/templateNames.ts';
import { isDesktopRuntime } from '../../config/runtime.ts';
import { messageOf, refusal } from '../../utils/errors.ts';
import { plainFileName } from '../../utils/files/fileNames.ts';
import { entriesOf, namesIn } from '../../utils/files/filesBelow.ts';
import { inside } from '../../utils/files/paths.ts';
import { asText } from '../../utils/looseValues.ts';
import { listedBytes, pagesIn } from './templateFolders.ts';

export interface CustomTemplate {
  /** The name of its folder. */
  name: string;
  folder: string;
  /** The manifest in that folder by which the list names the template; none when it has a page. */
  graphic?: string;
  /** Its page, where each page of the folder is a template. */
  page?: string;
}

/** Of manifests; those of all shipped graphics take a fiftieth. */
const LONGEST_LIST = 4 * 1024 * 1024;

export const taken = (name: string) => refusal(`A template named "${name}" already exists.`, 409);

/** What a page calls a template: by its folder, or as the list does. */
const folderNamed = (text: string) => (isUploaded(text) ? placeOf(text).folder : basename(text));

/** The folder's name that stands for it. */
export const templateNameOf = (name: unknown): string => plainFileName(folderNamed(asText(name)));

/** A template of a scope by the name that a page gives. */
export function findCustomTemplate(scopeFolder: string, name: unknown): CustomTemplate {
  const named = folderNamed(asText(name));
  // One that somebody put there by hand has any name.
  const isThere = !named.startsWith('.') && namesIn(scopeFolder).includes(named);
  const safeName = isThere ? named : plainFileName(named);
  const folder = join(scopeFolder, safeName);
  if (!statSync(folder, { throwIfNoEntry: false })?.isDirectory()) throw refusal('Template not found', 404);
  if (!realpathSync(folder).startsWith(realpathSync(scopeFolder) + sep)) {
    throw refusal('Invalid template path');
  }
  return { name: safeName, folder, ...partOf(folder, asText(name)) };
}

/** Which template of the folder is meant; nothing where only the folder is named, or is one graphic. */
function partOf(folder: string, template: string): Pick<CustomTemplate, 'graphic' | 'page'> {
  if (!isUploaded(template)) return {};
  const { file } = placeOf(template);
  if (!manifestOf(template)) return pagesIn(namesIn(folder)).includes(file) ? { page: file } : {};
  const path = inside(folder, file);
  if (!path?.endsWith('.ograf.json') || !existsSync(path)) throw refusal('Template not found', 404);
  return { graphic: file };
}

/** Puts a copy of the content where the template stands: the old one is whole until the new one is. */
export async function placeTemplate(content: string, scopeFolder: string, name: string): Promise<string> {
  await mkdir(scopeFolder, { recursive: true });
  const incoming = hiddenFolder(scopeFolder, name, 'install');
  try {
    await cp(content, incoming, { recursive: true });
    return await moveIntoPlace(incoming, scopeFolder, name);
  } catch (error) {
    await discard(incoming);
    throw error;
  }
}

/** Gives a finished folder of the scope the name of a template, and takes away what stood there. */
export async function moveIntoPlace(incoming: string, scopeFolder: string, name: string): Promise<string> {
  const folder = join(scopeFolder, name);
  await requireShortList(incoming, scopeFolder, folder);
  const backup = hiddenFolder(scopeFolder, name, 'backup');
  swap(folder, incoming, backup);
  await discard(backup);
  return folder;
}

/** On the hosted service all wait while somebody's list is written. */
async function requireShortList(incoming: string, scopeFolder: string, replaced: string): Promise<void> {
  if (isDesktopRuntime()) return;
  const more = (await listedBytes(incoming)) - (await listedBytes(replaced));
  if (more <= 0 || (await listedBytes(scopeFolder)) + more <= LONGEST_LIST) return;
  throw refusal('The manifests of your templates are too large', 413);
}

/** One step for everybody who looks at the folder. */
function swap(folder: string, incoming: string, backup: string): void {
  if (existsSync(folder)) renameSync(folder, backup);
  try {
    renameSync(incoming, folder);
  } catch (error) {
    if (existsSync(backup)) renameSync(backup, folder);
    throw error;
  }
}

/** The template is gone at once; its files follow. */
export async function removeTemplate(scopeFolder: string, { name, folder }: CustomTemplate): Promise<void> {
  const removed = hiddenFolder(scopeFolder, name, 'removed');
  renameSync(folder, removed);
  await discard(removed);
}

/** Names beginning with a dot are in no list of templates. */
export function hiddenFolder(scopeFolder: string, name: string, purpose: 'install' | 'backup' | 'removed'): string {
  return join(scopeFolder, `.${name}.${purpose}-${Date.now()}-${randomBytes(6).toString('hex')}`);
}

const HIDDEN = /^\.(.+)\.(install|backup|removed)-(\d+)-[\da-f]{12}$/;

/** What a server left behind that was ended in the middle: a template that was to be replaced comes back, the rest goes. */
export async function finishInterrupted(userTemplates: string): Promise<void> {
  const start = Date.now();
  try {
    for (const scope of entriesOf(userTemplates)) {
      if (!scope.isDirectory()) continue;
      const scopeFolder = join(userTemplates, scope.name);
      for (const { name } of entriesOf(scopeFolder)) await finish(scopeFolder, name, start);
      await setImmediate();
    }
  } catch (error) {
    console.warn(`[Templates] Could not look for interrupted changes: ${messageOf(error)}`);
  }
}

async function finish(scopeFolder: string, hidden: string, start: number): Promise<void> {
  const [, name, purpose, time] = HIDDEN.exec(hidden) ?? [];
  if (!name || Number(time) >= start) return;
  const left = join(scopeFolder, hidden);
  const folder = join(scopeFolder, name);
  if (purpose === 'backup' && !existsSync(folder)) renameSync(left, folder);
  else await discard(left);
}

export async function discard(folder: string): Promise<void> {
  try {
    await rm(folder, { recursive: true, force: true });
  } catch (error) {
    console.warn(`[Templates] Could not remove ${folder}: ${messageOf(error)}`);
  }
}
