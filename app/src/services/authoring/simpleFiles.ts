/*
 * Makes the three files of a graphic from a form whose values may be of any type. `readGraphic`
 * first brings the form into a complete definition, so the module, the manifest and the page's
 * defaults rest on the same fields. Duration and description are read from the form separately, as
 * only the manifest has them.
 */
import { scriptJson } from '../../../shared/designer/moduleSource.ts';
import {
  LAYOUTS,
  normalizeFields,
  SIMPLE_COLOURS,
  SIMPLE_DURATION,
  SIMPLE_PLACEMENT,
  type SimpleGraphic,
} from '../../../shared/designer/simpleGraphic.ts';
import { asText, limited, numericReading } from '../../utils/looseValues.ts';
import { manifestSource } from './manifestSource.ts';
import { wrapperSource } from './wrapperPage.ts';

type Form = Record<string, unknown>;

interface Made {
  name: string;
  slug: string;
  scopeId: string;
  /** The text that plays all simple graphics. */
  player: string;
}

/** The files of a graphic from the short form, by name. */
export function simpleFiles(form: Form, { name, slug, scopeId, player }: Made): Record<string, string> {
  const graphic = readGraphic(form);
  const defaults = Object.fromEntries(graphic.fields.map((field) => [field.name, field.default]));
  // `||` also replaces a reading of 0, so a form with 0 gets the standard duration.
  const seconds = numericReading(form.defaultDuration) || SIMPLE_DURATION;
  const manifest = manifestSource({
    id: `com.torva.user.${scopeId}.${slug}`,
    name,
    description: asText(form.description) || `Created in Torva: ${name}`,
    author: 'Torva User',
    fields: graphic.fields.map((field) => ({ ...field, type: 'string' })),
    placement: SIMPLE_PLACEMENT,
    vendor: { defaultDuration: limited(seconds, 0, 3600, SIMPLE_DURATION) },
  });
  return {
    'manifest.ograf.json': manifest,
    'graphic.mjs': graphicModuleSource(graphic, player),
    'wrapper.html': wrapperSource({ ...defaults, placement: SIMPLE_PLACEMENT }),
  };
}

export function graphicModuleSource(graphic: SimpleGraphic, player: string): string {
  // The definition has to stand before the player: a `const` can't be read until its line has run.
  return `const DEFINITION = ${scriptJson(graphic)};\n${player}`;
}

function readGraphic({ fields, layout, ...form }: Form): SimpleGraphic {
  // Only `#` with six hex digits is taken: `#FFAA00` stays as it is, `#fa0` gives the standard
  // colour.
  const colour = (name: keyof typeof SIMPLE_COLOURS) =>
    /^#[\da-f]{6}$/i.test(asText(form[name])) ? asText(form[name]) : SIMPLE_COLOURS[name];
  return {
    fields: normalizeFields(fields),
    layout: LAYOUTS.find((known) => known === layout) ?? 'lower-third',
    accentColor: colour('accentColor'),
    backgroundColor: colour('backgroundColor'),
    textColor: colour('textColor'),
  };
}
