import { statSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { moduleFile } from '../../ograf/manifestRules.ts';
import type { AnyDescriptor, TemplateDescriptor, TemplateSource } from '../../ograf/TemplateDescriptor.ts';
import { recordOf } from '../../utils/looseValues.ts';
import { defaultsOf, FALLBACK_FIELDS, pageSettings } from './folderSettings.ts';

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

/** What a folder with a manifest of its own shows; null when nothing can show it. */
export function ografTemplate(root: TemplateRoot, folder: string, descriptor: AnyDescriptor) {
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
export function catalogTemplate(descriptor: TemplateDescriptor): TemplateEntry {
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

/** A page that shows itself, with the manifest that stands for it, if any. */
export const pageTemplate = (
  root: TemplateRoot,
  folder: string,
  page: string,
  descriptor: AnyDescriptor | null,
  settings: Record<string, unknown>,
): TemplateEntry => ({
  name: titleOf(page.slice(0, -'.html'.length)),
  filename: `${root.prefix}${folder}/${page}`,
  ...templateDates(join(root.path, folder, page), descriptor?.manifestPath),
  isOgraf: descriptor !== null,
  isOgrafStandard: false,
  ...ownership(root),
  ...pageSettings({ ...settings, ...defaultsOf(settings, page) }),
  templateDescriptor: descriptor,
});

/** What an operator fills in: all but the placement, hidden properties and those with an inner shape. */
function operatorFields({ fields, position }: TemplateDescriptor) {
  return fields.filter(({ name, hidden, type }) => name !== position.property && !hidden && type !== 'object');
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
