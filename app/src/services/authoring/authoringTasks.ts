import { copyFileSync, existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { PLAYER_PATH } from '../../../shared/designer/moduleSource.ts';
import { sanitizeDesignerDocument, UnusableDesign } from '../../../shared/designer/sanitizeDocument.ts';
import { slugify } from '../../../shared/designer/slug.ts';
import { config } from '../../config/index.ts';
import { DISK_FULL, isFullDisk, refusal, toldOf } from '../../utils/errors.ts';
import { entriesOf } from '../../utils/files/filesBelow.ts';
import { isFile } from '../../utils/files/onDisk.ts';
import { readPieces } from '../../utils/files/readPieces.ts';
import { asText, recordOf } from '../../utils/looseValues.ts';
import { taken } from '../templates/customTemplates.ts';
import { PLACEMENT_FILE } from '../templates/folderSettings.ts';
import { readLoosely } from '../templates/templateMetadata.ts';
import { designerFiles } from './designerFiles.ts';
import { simpleFiles } from './simpleFiles.ts';

const SIMPLE_PLAYER_PATH = '/js/authored/simple.mjs';

/** Where a new graphic is written, before it is shown to anybody. */
interface Place {
  scopeId: string;
  scopeFolder: string;
  staging: string;
}

export interface Staged {
  slug: string;
  /** Whether it takes the place of an earlier save. */
  replaces: boolean;
}

/** Everything that takes long with photos in a graphic: reading what was sent, building its files and writing them. */
export const authoringTasks = {
  /** The request in the pieces that came, or already read. */
  stageForm({ scopeId, scopeFolder, staging }: Place, request: unknown): Staged {
    const given = recordOf(read(request));
    const { name, slug } = nameIn(given, given.name);
    if (existsSync(join(scopeFolder, slug))) throw taken(slug);
    writeFiles(staging, simpleFiles(given, { name, slug, scopeId, player: playerAt(SIMPLE_PLAYER_PATH) }));
    return { slug, replaces: false };
  },

  /** The same for a drawn graphic. */
  stageDesign({ scopeId, scopeFolder, staging }: Place, request: unknown): Staged {
    const given = recordOf(read(request));
    const { name, slug: slugged } = nameIn(given, asText(given.name) || recordOf(given.document).name);
    const slug = given.overwrite === true ? (openedIn(scopeFolder, given.slug) ?? slugged) : slugged;
    const document = sanitized(given.document, name);
    const folder = join(scopeFolder, slug);
    const replaces = existsSync(folder);
    if (replaces) requireReplaceable(folder, slug, given.overwrite);
    const files = designerFiles({
      document,
      scopeId,
      slug,
      description: asText(given.description),
      player: playerAt(PLAYER_PATH),
      fontService: config.assetServices.fontStyles,
      category: recordOf(manifestIn(folder)).v_category,
    });
    writeFiles(staging, files);
    const settings = join(folder, PLACEMENT_FILE);
    if (isFile(settings)) copyFileSync(settings, join(staging, PLACEMENT_FILE));
    return { slug, replaces };
  },
};

const read = (request: unknown) => (Array.isArray(request) ? readPieces(request) : request);

function nameIn({ slug: wanted }: Record<string, unknown>, given: unknown): { name: string; slug: string } {
  const name = asText(given).trim().slice(0, 100);
  if (!name) throw refusal('Template name is required.');
  const slug = slugify(asText(wanted) || name);
  if (!slug) throw refusal('Template name must contain letters or numbers.');
  return { name, slug };
}

/** What came as a package lies in a folder of any name, and another graphic may lie in the one that is made of it. */
const openedIn = (scopeFolder: string, wanted: unknown) =>
  entriesOf(scopeFolder).find(({ name }) => name === wanted && !name.startsWith('.'))?.name;

function sanitized(document: unknown, name: string) {
  try {
    return sanitizeDesignerDocument(document, name);
  } catch (error) {
    throw error instanceof UnusableDesign ? refusal(error.message) : error;
  }
}

/** Only what was drawn here is ever replaced, and only when that was asked for. */
function requireReplaceable(folder: string, slug: string, overwrite: unknown): void {
  if (overwrite !== true) throw taken(slug);
  const { designerVersion } = recordOf(recordOf(manifestIn(folder)).v_torva);
  if (designerVersion === 1 && isFile(join(folder, 'designer.json'))) return;
  throw refusal(`"${slug}" exists but was not created by OGRAPH Designer and cannot be overwritten.`, 409);
}

const manifestIn = (folder: string) => readLoosely(join(folder, 'manifest.ograf.json'));
const playerAt = (path: string) => readFileSync(join(config.paths.base, 'web/public', path), 'utf8');

function writeFiles(folder: string, files: Record<string, string>): void {
  try {
    mkdirSync(folder, { recursive: true });
    for (const [name, content] of Object.entries(files)) writeFileSync(join(folder, name), content);
  } catch (error) {
    throw isFullDisk(error) ? refusal(DISK_FULL, 507) : new Error(toldOf(error));
  }
}
