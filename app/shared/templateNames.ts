import { percentDecoded } from './looseValues.ts';

/** Where a template lies: the folder that came with its package, and its own file below that. */
export interface TemplatePlace {
  folder: string;
  file: string;
}

const BY_MANIFEST = '@ograf';

/**
 * Rundowns, buckets and saved orders know a template by its page ("RU3/RU3.html", an uploaded one
 * "UserTemplates/team_4/strap/wrapper.html") or, where no page is its own, by the address of its manifest
 * ("@ograf/UserTemplates/team_4/strap/strap.ograf.json"). Both tell the folder.
 */
export function placeOf(template: string): TemplatePlace {
  const parts = partsOf(template);
  const start = { templates: 1, UserTemplates: 2 }[parts[0] ?? ''] ?? 0;
  return { folder: parts[start] ?? '', file: parts.slice(start + 1).join('/') };
}

/** Whose template it is, when the name tells that: a team ("team_4"), or an account. */
export const scopeOf = (template: string): string => (isUploaded(template) ? (partsOf(template)[1] ?? '') : '');

/** Whether the name is that of a template that somebody brought along. */
export const isUploaded = (template: string): boolean => /^(@ograf\/)?UserTemplates\//.test(template);

/** What to call a template that isn't listed any more: its file, or its folder where all files are called alike. */
export function plainName(template: string): string {
  const { folder, file } = placeOf(template);
  const name = (file.split('/').at(-1) || folder).replace(/(\.ograf\.json|\.html)$/, '');
  return ['wrapper', 'manifest'].includes(name) ? folder : name;
}

/** The template's own page on the server, if it has one. */
export function pageOf(template: string): string | null {
  if (template.startsWith(BY_MANIFEST)) return null;
  const path = template.split('/').map(encodeURIComponent).join('/');
  return template.startsWith('UserTemplates/') ? `/${path}` : `/templates/${path}`;
}

/** The address of the manifest that a template is named by, if it is. */
export function manifestOf(template: string): string | null {
  return template.startsWith(BY_MANIFEST) ? template.slice(BY_MANIFEST.length) : null;
}

/** A name that is the address of a manifest is encoded as addresses are. */
function partsOf(template: string): string[] {
  if (!template.startsWith(BY_MANIFEST)) return template.split('/');
  return template
    .slice(BY_MANIFEST.length + 1)
    .split('/')
    .map(percentDecoded);
}
