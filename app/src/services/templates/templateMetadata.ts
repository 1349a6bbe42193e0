import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { codeOf, refusal } from '../../utils/errors.ts';
import { replaceFile } from '../../utils/files.ts';
import { entriesOf } from '../../utils/filesBelow.ts';
import { isRecord, numericReading, parseForeignJson } from '../../utils/looseValues.ts';
import { PLACEMENT_FILE } from './templateFolders.ts';

type Document = Record<string, unknown>;

export interface MetadataChanges {
  displayName?: unknown;
  category?: unknown;
  defaultPlacement?: unknown;
  defaultDuration?: unknown;
}

/** What a template's folder says of it; a file that is missing or no JSON is an empty object. */
export async function readMetadata(folder: string): Promise<{ manifest: unknown; placement: unknown }> {
  const manifestFile = await manifestOf(folder);
  return {
    manifest: manifestFile ? await readLoosely(join(folder, manifestFile)) : {},
    placement: await readLoosely(join(folder, PLACEMENT_FILE)),
  };
}

/** Changes what is given and leaves the rest. Nothing is written over a file that can't be read. */
export async function updateMetadata(folder: string, changes: MetadataChanges): Promise<void> {
  const manifestFile = await manifestOf(folder);
  const manifest = manifestFile ? await readDocument(folder, manifestFile) : null;
  const placement = (await readDocument(folder, PLACEMENT_FILE)) ?? {};
  const { displayName, category, defaultPlacement, defaultDuration } = changes;
  if (manifest && manifestFile) {
    // A graphic without a name would no longer conform.
    if (typeof displayName === 'string' && displayName.trim()) manifest.name = displayName;
    if (category !== undefined) manifest.v_category = category;
    await write(folder, manifestFile, manifest);
  }
  if (defaultPlacement !== undefined) placement.defaultPlacement = defaultPlacement;
  if (defaultDuration !== undefined) placement.defaultDuration = numericReading(defaultDuration);
  await write(folder, PLACEMENT_FILE, placement);
}

async function manifestOf(folder: string): Promise<string | undefined> {
  return entriesOf(folder).find(({ name }) => name.endsWith('.ograf.json'))?.name;
}

/** The value of a JSON file; an empty object where there is none. */
export async function readLoosely(path: string): Promise<unknown> {
  try {
    return parseForeignJson(await readFile(path, 'utf8'));
  } catch {
    return {};
  }
}

async function readDocument(folder: string, file: string): Promise<Document | null> {
  let document: unknown;
  try {
    document = parseForeignJson(await readFile(join(folder, file), 'utf8'));
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return null;
    if (!(error instanceof SyntaxError)) throw error;
  }
  if (isRecord(document)) return document;
  throw refusal(`${file} of this template is damaged, so nothing was changed`);
}

function write(folder: string, file: string, document: Document): Promise<void> {
  return replaceFile(join(folder, file), JSON.stringify(document, null, 4));
}
