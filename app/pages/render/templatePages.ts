import type { GraphicCommand } from '../../shared/protocol.ts';
import { manifestOf, pageOf } from '../../shared/templateNames.ts';

/** The addresses where a command's graphic may be: its own page first, then the page that shows any OGraf graphic. */
export function pagesOf({ template, templateDescriptor }: GraphicCommand): string[] {
  const manifest = manifestOf(template) ?? (templateDescriptor as { manifestUrl?: string } | undefined)?.manifestUrl;
  const runtime = manifest && `/OgrafRuntime.html?manifest=${encodeURIComponent(manifest)}`;
  return [pageOf(template), runtime].filter((address) => typeof address === 'string');
}
