/*
 * Reads the templates of the library and turns one of them into the values of a layer: names,
 * addresses and fields with their defaults. `sourceOf` serves twice, to leave out templates that
 * have no page to show and to fill in the address of the others, so what is listed also has an
 * address. Names are cut to length, addresses go through `sanitizeTemplateResource`, and defaults
 * are converted to the type of their field.
 */
import type { DesignerLayer, TemplateLayerField } from '../../../../shared/designer/document.ts';
import { isReservedField } from '../../../../shared/designer/document.ts';
import { sanitizeTemplateResource } from '../../../../shared/designer/sanitizeDocument.ts';
import { pageOf } from '../../../../shared/templateNames.ts';
import { get } from '../../../shared/api.ts';

export interface Template {
  name: string;
  filename: string;
  templateDescriptor: {
    format: string;
    manifestUrl?: string | null;
    thumbnails?: { file?: string }[];
    schema?: { properties?: Record<string, FieldSchema> };
  } | null;
}

interface FieldSchema {
  type?: string;
  title?: string;
  default?: unknown;
}

/** Graphics that can be shown inside another one. */
export async function readTemplates(): Promise<Template[]> {
  const all = await get<Template[]>('/api/templates');
  // An empty address counts as false, which drops the template.
  return all.filter((template) => template.templateDescriptor?.format === 'ograf-v1' && sourceOf(template));
}

/** The page that shows a template by itself. */
function sourceOf({ filename, templateDescriptor }: Template): string {
  // The template's own page comes first. If that gives nothing, the runtime page loads the
  // manifest instead. The manifest is encoded, or a & or # in its address would cut the query
  // short.
  const manifest = templateDescriptor?.manifestUrl;
  const runtime = manifest ? `/OgrafRuntime.html?manifest=${encodeURIComponent(manifest)}` : '';
  return sanitizeTemplateResource(pageOf(filename)) || sanitizeTemplateResource(runtime, true);
}

/** What a layer has of the template that it shows. */
export const shownTemplate = (template: Template): Partial<DesignerLayer> => ({
  name: template.name.slice(0, 80),
  sourceTemplateName: template.name.slice(0, 100),
  templateSrc: sourceOf(template),
  templateManifestUrl: sanitizeTemplateResource(template.templateDescriptor?.manifestUrl),
  templateFields: fieldsOf(template),
});

/**
 * Types of a schema that have a control here. Others, such as arrays and objects, find nothing,
 * and their fields are left out.
 */
const TYPES: Partial<Record<string, TemplateLayerField['type']>> = {
  string: 'string',
  number: 'number',
  integer: 'number',
  boolean: 'boolean',
};

function fieldsOf({ templateDescriptor }: Template): TemplateLayerField[] {
  const properties = Object.entries(templateDescriptor?.schema?.properties ?? {});
  // A property without a type is taken as a string, and one without a title is called by its name.
  return properties.flatMap(([name, { type = 'string', title, default: standard }]): TemplateLayerField[] => {
    const known = TYPES[type];
    if (!known || isReservedField(name)) return [];
    // Works out all three and takes the one for the type. A number's default "12" becomes 12, and
    // a missing one 0. For a boolean just `true` counts, so the text "true" gives false.
    const value = { string: String(standard ?? ''), number: Number(standard) || 0, boolean: standard === true }[known];
    return [{ name, title: title ?? name, type: known, default: value }];
  });
}

/**
 * The file is looked up beside the manifest: "thumb.png" next to
 * "/UserTemplates/news/manifest.json" lies in "/UserTemplates/news/". The origin is needed because
 * `URL` takes no bare path as its base. Without a file or a manifest the result is '', and the
 * thing is shown without a picture.
 */
export function thumbnailOf({ templateDescriptor }: Template): string {
  const { thumbnails, manifestUrl } = templateDescriptor ?? {};
  const file = thumbnails?.[0]?.file;
  return file && manifestUrl ? new URL(file, new URL(manifestUrl, location.origin)).href : '';
}
