import type { DesignerDocument, DesignerLayer, TemplateLayerField } from '../../../shared/designer/document.ts';
import { designerGraphicModuleSource } from '../../../shared/designer/moduleSource.ts';
import { OGRAF_V1_SCHEMA_URL } from '../templates/OgrafValidationService.ts';
import { designerWrapperSource } from './wrapperPage.ts';

interface DesignedGraphic {
  document: DesignerDocument;
  scopeId: string;
  slug: string;
  description?: string;
  /** The text that plays all designed graphics. */
  player: string;
  /** Where stylesheets of web fonts come from. */
  fontService: string;
}

/** The files of a designed graphic's folder, by name. */
export function designerFiles(graphic: DesignedGraphic): Record<string, string> {
  const { document, player, fontService } = graphic;
  const fields = fieldsOf(document.layers);
  const defaults = Object.fromEntries(fields.map((field) => [field.name, field.default]));
  return {
    'manifest.ograf.json': fileJson(manifestOf(graphic, fields)),
    'graphic.mjs': designerGraphicModuleSource(document, player, fontService),
    'wrapper.html': designerWrapperSource({ ...defaults, placement: document.sourcePlacement }),
    'designer.json': fileJson(document),
  };
}

const fileJson = (value: unknown) => `${JSON.stringify(value, null, 2)}\n`;

function manifestOf({ document, scopeId, slug, description }: DesignedGraphic, fields: TemplateLayerField[]) {
  const { durations, layers, sourcePlacement } = document;
  const footage = layers.filter(({ type, visible }) => type === 'video' && visible);
  return {
    $schema: OGRAF_V1_SCHEMA_URL,
    id: `com.torva.designer.${scopeId}.${slug}`,
    version: '1.0.0',
    name: document.name,
    description: (description || document.description).slice(0, 300),
    author: { name: 'Torva OGRAPH Designer' },
    main: 'graphic.mjs',
    customActions: [],
    actionDurations: [
      { type: 'playAction', duration: durations.start },
      { type: 'stopAction', duration: durations.end },
    ],
    supportsRealTime: true,
    supportsNonRealTime: false,
    schema: {
      type: 'object',
      properties: {
        ...Object.fromEntries(fields.map(fieldSchema)),
        placement: placementSchema(sourcePlacement),
      },
    },
    stepCount: 1,
    renderRequirements: [],
    v_torva: {
      createdInTorva: true,
      designerVersion: 1,
      referenceVideos: footage.map(({ referenceVideo }) => referenceVideo),
      designerDurations: durations,
      defaultDuration: Math.min(3600, (durations.start + durations.hold) / 1000),
      editor: { positionMode: 'graphic-data', positionProperty: 'placement' },
    },
  };
}

const fieldSchema = ({ name, type, title, default: standard }: TemplateLayerField) => [
  name,
  { type, title: title || name, default: standard },
];

/** Texts first, then what nested graphics take. A name that comes again keeps its place and takes the new meaning. */
function fieldsOf(layers: DesignerLayer[]): TemplateLayerField[] {
  const texts = layers.filter(({ editableField }) => editableField).map(textField);
  const fields = [...texts, ...layers.flatMap(({ templateFields }) => templateFields)];
  return [...new Map(fields.map((field) => [field.name, field])).values()];
}

const textField = ({ fieldName, name, content }: DesignerLayer): TemplateLayerField => ({
  name: fieldName,
  title: name,
  type: 'string',
  default: content,
});

export function placementSchema({ x, y, origin }: { x: number; y: number; origin: string }) {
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
