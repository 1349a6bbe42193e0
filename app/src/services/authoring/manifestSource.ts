/*
 * Builds the text of a graphic's manifest from the facts that differ between graphics; version,
 * main module, step count and real-time support are the same for each. Fields and placement become
 * properties of one data schema, and `fileJson` gives the text its final form.
 */
import type { DesignerPlacement, TemplateLayerField } from '../../../shared/designer/document.ts';
import { OGRAF_V1_SCHEMA_URL } from '../templates/OgrafValidationService.ts';

interface GraphicFacts {
  id: string;
  name: string;
  description: string;
  author: string;
  /** Milliseconds. */
  actionDurations?: { type: string; duration: number }[];
  fields: TemplateLayerField[];
  placement: DesignerPlacement;
  /** What was set under "Own templates" for an earlier save. */
  category?: unknown;
  /** Only our own pages read these. */
  vendor: Record<string, unknown>;
}

/** The manifest of a graphic that was made here, as its file has it. */
export function manifestSource(facts: GraphicFacts): string {
  const { id, name, description, author, actionDurations, fields, placement, category, vendor } = facts;
  // The order of the spreads decides who wins: `placement` replaces a field of that name, and
  // `vendor` can't replace `editor`.
  return fileJson({
    $schema: OGRAF_V1_SCHEMA_URL,
    id,
    version: '1.0.0',
    name,
    description: description.slice(0, 300),
    author: { name: author },
    main: 'graphic.mjs',
    customActions: [],
    actionDurations,
    supportsRealTime: true,
    supportsNonRealTime: false,
    schema: {
      type: 'object',
      properties: { ...Object.fromEntries(fields.map(fieldSchema)), placement: placementSchema(placement) },
    },
    stepCount: 1,
    renderRequirements: [],
    v_category: category,
    v_torva: {
      createdInTorva: true,
      ...vendor,
      editor: { positionMode: 'graphic-data', positionProperty: 'placement' },
    },
  });
}

/**
 * `JSON.stringify` leaves out properties that are undefined, so a manifest without `category` or
 * `actionDurations` has no such key.
 */
export const fileJson = (value: unknown) => `${JSON.stringify(value, null, 2)}\n`;

/**
 * A pair for `Object.fromEntries`. An empty title gives way to the name.
 */
const fieldSchema = ({ name, type, title, default: standard }: TemplateLayerField) => [
  name,
  { type, title: title || name, default: standard },
];

function placementSchema({ x, y, origin }: DesignerPlacement) {
  return {
    type: 'object',
    title: 'Placement',
    properties: {
      x: { type: 'number', default: x },
      y: { type: 'number', default: y },
      origin: { type: 'string', default: origin },
    },
  };
}
