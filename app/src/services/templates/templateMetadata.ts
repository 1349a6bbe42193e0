import { join, relative } from 'node:path';
import { legacyEntryOf } from '../../ograf/TemplateDescriptor.ts';
import { codeOf, refusal } from '../../utils/errors.ts';
import { filesBelow, namesIn } from '../../utils/files/filesBelow.ts';
import { readForeignJson, replaceFileSync } from '../../utils/files/onDisk.ts';
import { isRecord, numericReading } from '../../utils/looseValues.ts';
import type { CustomTemplate } from './customTemplates.ts';
import { defaultsOf, PLACEMENT_FILE } from './folderSettings.ts';
import { isHidden } from './OgrafCatalogService.ts';
import { FOLDER_MANIFEST, manifestOfPage } from './templateFolders.ts';

type Document = Record<string, unknown>;

const MANIFEST = '.ograf.json';
const MOST_CHARACTERS = 2000;

export interface MetadataChanges {
  displayName?: unknown;
  category?: unknown;
  defaultPlacement?: unknown;
  defaultDuration?: unknown;
}

/** What a template's files say of it; one that is missing or no JSON is an empty object. */
export async function readMetadata(template: CustomTemplate): Promise<{ manifest: unknown; placement: unknown }> {
  const { folder } = template;
  const manifest = await manifestOf(template);
  const placement = readLoosely(join(folder, PLACEMENT_FILE));
  return { manifest: manifest ? readLoosely(join(folder, manifest)) : {}, placement };
}

/** Changes what is given and leaves the rest. Nothing is written over a file that can't be read. */
export async function updateMetadata(template: CustomTemplate, changes: MetadataChanges): Promise<void> {
  if (JSON.stringify(changes).length > MOST_CHARACTERS) throw refusal('The description is too long', 413);
  const { folder, graphic, page } = template;
  const manifestFile = await manifestOf(template);
  // From here on nothing waits: what a colleague changes at the same moment would get lost.
  const manifest = manifestFile ? readDocument(folder, manifestFile) : null;
  const settings = readDocument(folder, PLACEMENT_FILE) ?? {};
  const { displayName, category, defaultPlacement, defaultDuration } = changes;
  if (manifest && manifestFile) {
    // A graphic without a name would no longer conform.
    if (typeof displayName === 'string' && displayName.trim()) manifest.name = displayName;
    if (category !== undefined) manifest.v_category = category;
    write(folder, manifestFile, manifest);
  }
  const part = graphic ?? page;
  const defaults = part ? { ...defaultsOf(settings, part) } : settings;
  if (defaultPlacement !== undefined) defaults.defaultPlacement = defaultPlacement;
  if (defaultDuration !== undefined) defaults.defaultDuration = numericReading(defaultDuration);
  if (part) settings.graphics = { ...Object(settings.graphics), [part]: defaults };
  write(folder, PLACEMENT_FILE, settings);
}

/** A page has its own manifest or none. A folder has the one that makes it a graphic, else the first in it or below. */
async function manifestOf({ folder, graphic, page }: CustomTemplate): Promise<string | undefined> {
  if (graphic) return graphic;
  const files = namesIn(folder);
  if (page) return manifestOfPage(page, files, (manifest) => legacyEntryOf(readLoosely(join(folder, manifest))));
  const beside = files.find((name) => name === FOLDER_MANIFEST) ?? files.find((name) => name.endsWith(MANIFEST));
  if (beside) return beside;
  const below = (await filesBelow(folder, isHidden)).find((path) => path.endsWith(MANIFEST));
  return below && relative(folder, below);
}

/** The value of a JSON file; an empty object where there is none. */
export function readLoosely(path: string): unknown {
  try {
    return readForeignJson(path);
  } catch {
    return {};
  }
}

function readDocument(folder: string, file: string): Document | null {
  let document: unknown;
  try {
    document = readForeignJson(join(folder, file));
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return null;
    if (!(error instanceof SyntaxError)) throw error;
  }
  if (isRecord(document)) return document;
  throw refusal(`${file} of this template is damaged, so nothing was changed`);
}

function write(folder: string, file: string, document: Document): void {
  replaceFileSync(join(folder, file), JSON.stringify(document, null, 4));
}
