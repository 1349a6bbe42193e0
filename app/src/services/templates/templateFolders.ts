import { statSync } from 'node:fs';
import { basename, dirname, join, relative, sep } from 'node:path';
import { setImmediate } from 'node:timers/promises';
import type { AnyDescriptor } from '../../ograf/TemplateDescriptor.ts';
import { messageOf } from '../../utils/errors.ts';
import { filesBelow } from '../../utils/files/filesBelow.ts';
import { isFile } from '../../utils/files/onDisk.ts';
import { editedDefaults, PLACEMENT_FILE, readSettings } from './folderSettings.ts';
import { isHidden, type OgrafCatalogService } from './OgrafCatalogService.ts';
import {
  catalogTemplate,
  ografTemplate,
  pageTemplate,
  type TemplateEntry,
  type TemplateRoot,
} from './templateEntries.ts';

/** Makes all of a folder one graphic. */
export const FOLDER_MANIFEST = 'manifest.ograf.json';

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
export async function readTemplates(
  root: TemplateRoot,
  catalog: OgrafCatalogService,
  folder = root.path,
): Promise<TemplateEntry[]> {
  const files = await filesBelow(folder, isHidden);
  const described = new Map<string, AnyDescriptor>();
  for (const path of files.filter((file) => file.toLowerCase().endsWith('.ograf.json'))) {
    const relativeManifest = relative(root.path, path);
    described.set(path, await catalog.describeManifest(path, { ...root, relativeManifest }));
    await setImmediate();
  }
  const describe = (path: string) => described.get(path)!;
  const templates: TemplateEntry[] = [];
  for (const [name, names] of foldersOf(root.path, files)) {
    if (root.source === 'system' && name.startsWith('_')) continue;
    try {
      templates.push(...readFolder(root, name, names, describe));
    } catch (error) {
      console.warn(`[TemplateService] Could not read template folder ${name}: ${messageOf(error)}`);
    }
    await setImmediate();
  }
  return root.source === 'user'
    ? [...templates, ...graphicsWithoutPage(root.path, files, templates, describe)]
    : templates;
}

/** Why a package that is no template folder yet would show nothing there; null when it shows something. */
export async function whyUnlisted(contentRoot: string, catalog: OgrafCatalogService): Promise<string | null> {
  const root = { path: dirname(contentRoot), source: 'user', ownerId: null, publicRoot: '', prefix: '' } as const;
  if ((await readTemplates(root, catalog, contentRoot)).length > 0) return null;
  const manifestPath = join(contentRoot, FOLDER_MANIFEST);
  if (!isFile(manifestPath)) return 'its pages lie in folders inside it';
  const relativeManifest = relative(root.path, manifestPath);
  const { format } = await catalog.describeManifest(manifestPath, { ...root, relativeManifest });
  return `its ${FOLDER_MANIFEST} ${format === 'invalid' ? 'is no JSON' : 'names no JavaScript module (.mjs) as "main"'}`;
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
    return pageTemplate(root, folder, page, manifest ? describe(manifest) : null, settings);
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
