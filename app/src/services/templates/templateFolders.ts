import { statSync } from 'node:fs';
import { basename, dirname, join, relative, sep } from 'node:path';
import { setImmediate } from 'node:timers/promises';
import { DEFAULT_SECONDS } from '../../../shared/rundown.ts';
import { moduleFile } from '../../ograf/manifestRules.ts';
import {
  type AnyDescriptor,
  numberOf,
  type TemplateDescriptor,
  type TemplateSource,
} from '../../ograf/TemplateDescriptor.ts';
import { codeOf, messageOf } from '../../utils/errors.ts';
import { filesBelow } from '../../utils/files/filesBelow.ts';
import { readForeignJson } from '../../utils/files/onDisk.ts';
import { isRecord, recordOf } from '../../utils/looseValues.ts';
import { isHidden, type OgrafCatalogService } from './OgrafCatalogService.ts';

export const PLACEMENT_FILE = 'template-placement.json';
/** Makes all of a folder one graphic. */
export const FOLDER_MANIFEST = 'manifest.ograf.json';
const FALLBACK_FIELDS = ['f0', 'f1'];
const FALLBACK_PLACEMENT = '70,70,bottom-left';

/** One graphic that an operator can put into a rundown, before anybody's buckets. */
export interface TemplateEntry {
  name: string;
  /** What rundown rows, buckets and the saved order know the template by. */
  filename: string;
  createdAt: number;
  updatedAt: number;
  isOgraf: boolean;
  /** Whether the graphic is shown by its module rather than by a page of its own. */
  isOgrafStandard: boolean;
  isUserTemplate?: true;
  fields: string[];
  defaultValues: Record<string, unknown>;
  defaultPlacement: string;
  /** Seconds. */
  defaultDuration: number;
  valuesArray: unknown;
  textArray?: unknown;
  lineupArray?: unknown;
  suggestedText?: unknown;
  _manifest?: { id: string | null; main: string | null; folder?: string; manifestUrl?: string | null };
  templateDescriptor: AnyDescriptor | null;
}

/** A folder of template folders, and how its templates are named and served. */
export interface TemplateRoot {
  path: string;
  source: TemplateSource;
  ownerId: string | null;
  publicRoot: string;
  /** Stands before the folder in every file name. */
  prefix: string;
}

type Describe = (manifestPath: string) => AnyDescriptor;

/** What an entry takes whose files say next to nothing. */
const LEAST_ENTRY = 2000;

/** About what the templates below a folder add to their list: manifests, and for each page the settings of its folder. */
export async function listedBytes(folder: string): Promise<number> {
  const sizeOf = (path: string) => statSync(path, { throwIfNoEntry: false })?.size ?? 0;
  const files = await filesBelow(folder, isHidden);
  const sizes = files.map((path) => {
    if (path.endsWith('.html')) return LEAST_ENTRY + sizeOf(join(dirname(path), PLACEMENT_FILE));
    return path.toLowerCase().endsWith('.ograf.json') ? Math.max(LEAST_ENTRY, sizeOf(path)) : 0;
  });
  return sizes.reduce((sum, size) => sum + size, 0);
}

/** The templates of every folder below a root, in the order of their names. One bad folder never stops the others. */
export async function readTemplates(root: TemplateRoot, catalog: OgrafCatalogService): Promise<TemplateEntry[]> {
  const files = await filesBelow(root.path, isHidden);
  const described = new Map<string, AnyDescriptor>();
  for (const path of files.filter((file) => file.toLowerCase().endsWith('.ograf.json'))) {
    const relativeManifest = relative(root.path, path);
    described.set(path, await catalog.describeManifest(path, { ...root, relativeManifest }));
    await setImmediate();
  }
  const describe = (path: string) => described.get(path)!;
  const templates: TemplateEntry[] = [];
  for (const [folder, names] of foldersOf(root.path, files)) {
    if (root.source === 'system' && folder.startsWith('_')) continue;
    try {
      templates.push(...readFolder(root, folder, names, describe));
    } catch (error) {
      console.warn(`[TemplateService] Could not read template folder ${folder}: ${messageOf(error)}`);
    }
    await setImmediate();
  }
  return root.source === 'user'
    ? [...templates, ...graphicsWithoutPage(root.path, files, templates, describe)]
    : templates;
}

/** The folders directly below a root, each with the files that lie in it. */
function foldersOf(root: string, files: string[]): Map<string, string[]> {
  const folders = new Map<string, string[]>();
  const { length } = join(root, sep);
  for (const path of files) {
    const [folder = '', file = '', ...deeper] = path.slice(length).split(sep);
    if (!file || deeper.length > 0) continue;
    if (!folders.has(folder)) folders.set(folder, []);
    folders.get(folder)!.push(file);
  }
  return folders;
}

/** Strict graphics that no folder presents: in nested folders, or under other manifest names. */
function graphicsWithoutPage(root: string, files: string[], listed: TemplateEntry[], describe: Describe) {
  const known = new Set(listed.map(({ templateDescriptor }) => templateDescriptor));
  const edited = new Set(files.filter((path) => basename(path) === PLACEMENT_FILE).map(dirname));
  const graphics = files.filter((path) => path.endsWith('.ograf.json')).map(describe);
  return graphics.flatMap((graphic) => {
    if (graphic.format !== 'ograf-v1' || known.has(graphic)) return [];
    const [name = '', ...file] = relative(root, graphic.manifestPath).split(sep);
    const folder = join(root, name);
    return { ...catalogTemplate(graphic), ...(edited.has(folder) ? editedDefaults(folder, file.join('/')) : {}) };
  });
}

function readFolder(root: TemplateRoot, folder: string, files: string[], describe: Describe): TemplateEntry[] {
  const path = join(root.path, folder);
  const describeHere = (manifest: string) => describe(join(path, manifest));
  if (!files.includes(FOLDER_MANIFEST)) return readPages(root, folder, files, describeHere);
  const template = ografTemplate(root, folder, describeHere(FOLDER_MANIFEST));
  if (!template) return [];
  const edited = root.source === 'user' && files.includes(PLACEMENT_FILE);
  return [edited ? { ...template, ...editedDefaults(path) } : template];
}

/** What its team changed of a graphic's defaults; a folder may hold several graphics, each with its own. */
function editedDefaults(folder: string, graphic = ''): Partial<TemplateEntry> {
  const settings = readSettings(join(folder, PLACEMENT_FILE));
  const { defaultPlacement, defaultDuration } = { ...settings, ...defaultsOf(settings, graphic) };
  return {
    ...(typeof defaultPlacement === 'string' && defaultPlacement ? { defaultPlacement } : {}),
    ...(typeof defaultDuration === 'number' ? { defaultDuration } : {}),
  };
}

/** The part of a folder's settings that is one graphic's own. */
export function defaultsOf({ graphics }: Record<string, unknown>, graphic: string): Record<string, unknown> {
  const own = isRecord(graphics) && Object.hasOwn(graphics, graphic) ? graphics[graphic] : null;
  return recordOf(own);
}

function ografTemplate(root: TemplateRoot, folder: string, descriptor: AnyDescriptor) {
  const custom = root.source === 'user';
  if (descriptor.format === 'invalid') {
    const message = `${folder}: ${descriptor.validation.issues[0]?.message}`;
    if (custom) console.warn(`[TemplateService] Could not parse user Ograf manifest for ${message}`);
    else console.warn(`Warning: Could not parse Ograf manifest for ${message}`);
    return null;
  }
  const { main, resourceRoot } = descriptor;
  const modulePath = main?.endsWith('.mjs') ? moduleFile(main, resourceRoot) : null;
  if (!main || !modulePath) {
    const fault = main?.endsWith('.mjs') ? `manifest.main (${main}) not found` : 'missing or non-.mjs manifest.main';
    if (custom) console.warn(`[TemplateService] User Ograf template ${folder}: ${fault}`);
    return null;
  }
  const named = !descriptor.validation.issues.some(({ code }) => code === 'manifest.name');
  const fields = operatorFields(descriptor);
  return {
    name: named ? descriptor.name : titleOf(folder),
    filename: `${root.prefix}${folder}/wrapper.html`,
    ...templateDates(modulePath, descriptor.manifestPath),
    isOgraf: true,
    isOgrafStandard: true,
    ...ownership(root),
    fields: fields.length > 0 || descriptor.format === 'ograf-v1' ? fields.map(({ name }) => name) : FALLBACK_FIELDS,
    defaultValues: Object.fromEntries(
      fields.filter((field) => Object.hasOwn(field, 'default')).map((field) => [field.name, field.default]),
    ),
    defaultPlacement: descriptor.position.defaultPlacement,
    defaultDuration: descriptor.defaultDuration,
    valuesArray: null,
    _manifest: { id: descriptor.id, main, folder },
    templateDescriptor: descriptor,
  } satisfies TemplateEntry;
}

/** A graphic that is shown through its manifest's address. */
function catalogTemplate(descriptor: TemplateDescriptor): TemplateEntry {
  const { id, main, manifestUrl, position } = descriptor;
  const values = Object.entries(recordOf(descriptor.defaultData));
  return {
    name: descriptor.name,
    filename: `@ograf${manifestUrl}`,
    ...templateDates(join(descriptor.resourceRoot, main ?? ''), descriptor.manifestPath),
    isOgraf: true,
    isOgrafStandard: true,
    isUserTemplate: true,
    fields: operatorFields(descriptor).map(({ name }) => name),
    defaultValues: Object.fromEntries(values.filter(([name]) => name !== position.property)),
    defaultPlacement: position.defaultPlacement,
    defaultDuration: descriptor.defaultDuration,
    valuesArray: null,
    _manifest: { id, main, manifestUrl },
    templateDescriptor: descriptor,
  };
}

/** What an operator fills in: all but the placement, hidden properties and those with an inner shape. */
function operatorFields({ fields, position }: TemplateDescriptor) {
  return fields.filter(({ name, hidden, type }) => name !== position.property && !hidden && type !== 'object');
}

/** In a folder without a manifest of its own each page is a template. */
export const pagesIn = (files: string[]): string[] =>
  files.includes(FOLDER_MANIFEST) ? [] : files.filter((name) => name.endsWith('.html'));

function readPages(root: TemplateRoot, folder: string, files: string[], describe: Describe): TemplateEntry[] {
  const pages = pagesIn(files);
  if (pages.length === 0) return [];
  const settings = readSettings(join(root.path, folder, PLACEMENT_FILE));
  const entryOf = (manifest: string) => {
    const descriptor = describe(manifest);
    return descriptor.format === 'invalid' ? null : descriptor.integration.legacyEntry;
  };
  return pages.map((page) => {
    const manifest = manifestOfPage(page, files, entryOf);
    const descriptor = manifest ? describe(manifest) : null;
    return {
      name: titleOf(page.slice(0, -'.html'.length)),
      filename: `${root.prefix}${folder}/${page}`,
      ...templateDates(join(root.path, folder, page), descriptor?.manifestPath),
      isOgraf: descriptor !== null,
      isOgrafStandard: false,
      ...ownership(root),
      ...pageSettings({ ...settings, ...defaultsOf(settings, page) }),
      templateDescriptor: descriptor,
    };
  });
}

/** The manifest with the page's name, else the first that names the page as the one it stands for. */
export function manifestOfPage(
  page: string,
  files: string[],
  entryOf: (manifest: string) => string | null,
): string | undefined {
  const manifests = files.filter((name) => name.toLowerCase().endsWith('.ograf.json'));
  const sameName = page.replace(/\.html$/, '.ograf.json').toLowerCase();
  return (
    manifests.find((manifest) => manifest.toLowerCase() === sameName) ??
    manifests.find((manifest) => entryOf(manifest)?.toLowerCase() === page.toLowerCase())
  );
}

function pageSettings(stored: Record<string, unknown>) {
  const { defaultValues, defaultPlacement, defaultDuration } = stored;
  return {
    fields: Array.isArray(stored.fields) ? stored.fields.map(String) : FALLBACK_FIELDS,
    defaultValues: recordOf(defaultValues),
    defaultPlacement: typeof defaultPlacement === 'string' && defaultPlacement ? defaultPlacement : FALLBACK_PLACEMENT,
    defaultDuration: numberOf(defaultDuration) ?? DEFAULT_SECONDS,
    valuesArray: stored.valuesArray ?? null,
    textArray: stored.textArray ?? null,
    lineupArray: stored.lineupArray ?? null,
    suggestedText: stored.suggestedText ?? null,
  };
}

function readSettings(path: string): Record<string, unknown> {
  try {
    const stored = readForeignJson(path);
    return recordOf(stored);
  } catch (error) {
    if (codeOf(error) !== 'ENOENT') console.warn(`Warning: Could not load ${path}: ${messageOf(error)}`);
    return {};
  }
}

/** Milliseconds of when the template came to be and when it was last changed. */
function templateDates(entryPath: string, metadataPath?: string) {
  const entry = statSync(entryPath);
  const metadata = metadataPath ? statSync(metadataPath, { throwIfNoEntry: false }) : undefined;
  return {
    createdAt: statSync(dirname(entryPath)).birthtimeMs || entry.birthtimeMs || entry.ctimeMs,
    updatedAt: Math.max(entry.mtimeMs, metadata?.mtimeMs ?? 0),
  };
}

const ownership = ({ source }: TemplateRoot) => (source === 'user' ? { isUserTemplate: true as const } : {});
const titleOf = (name: string) => name.replaceAll('-', ' ').replace(/(?<!\S)\p{L}/gu, (letter) => letter.toUpperCase());
