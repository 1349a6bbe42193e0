import type { GraphicCommand } from '../../shared/protocol.ts';

const CATALOGUE_ONLY = '@ograf';

/** The addresses where a command's graphic may be: its own page first, then the page that shows any OGraf graphic. */
export function pagesOf({ template, templateDescriptor }: GraphicCommand): string[] {
  const manifest = template.startsWith(CATALOGUE_ONLY)
    ? template.slice(CATALOGUE_ONLY.length)
    : (templateDescriptor as { manifestUrl?: string } | undefined)?.manifestUrl;
  const runtime = manifest ? [`/OgrafRuntime.html?manifest=${encodeURIComponent(manifest)}`] : [];
  return template.startsWith(CATALOGUE_ONLY) ? runtime : [pageOf(template), ...runtime];
}

function pageOf(template: string): string {
  const path = template.split('/').map(encodeURIComponent).join('/');
  return template.startsWith('UserTemplates/') ? `/${path}` : `/templates/${path}`;
}
