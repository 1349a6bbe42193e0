/*
 * Turns a designer document into the texts of four files and returns them under their file names;
 * writing them is left to the caller. The fields are worked out once from the layers and then
 * serve twice: the manifest declares them, and the wrapper page is loaded with their defaults. The
 * document itself goes whole into the graphic's module and into `designer.json`.
 */
import type { DesignerDocument, DesignerLayer, TemplateLayerField } from '../../../shared/designer/document.ts';
import { designerGraphicModuleSource } from '../../../shared/designer/moduleSource.ts';
import { fileJson, manifestSource } from './manifestSource.ts';
import { designerWrapperSource } from './wrapperPage.ts';

interface DesignedGraphic {
  document: DesignerDocument;
  scopeId: string;
  slug: string;
  description?: string;
  category?: unknown;
  /** The text that plays all designed graphics. */
  player: string;
  /** Where stylesheets of web fonts come from. */
  fontService: string;
}

/** The files of a designed graphic's folder, by name. */
export function designerFiles(graphic: DesignedGraphic): Record<string, string> {
  const { document, player, fontService } = graphic;
  const fields = fieldsOf(document.layers);
  // `placement` is added after these are spread, so it wins over a field of that name.
  const defaults = Object.fromEntries(fields.map((field) => [field.name, field.default]));
  return {
    'manifest.ograf.json': manifestOf(graphic, fields),
    'graphic.mjs': designerGraphicModuleSource(document, player, fontService),
    'wrapper.html': designerWrapperSource({ ...defaults, placement: document.sourcePlacement }),
    'designer.json': fileJson(document),
  };
}

/**
 * The document's durations are milliseconds and stay so in `actionDurations`, while
 * `defaultDuration` is in seconds: a start of 500 and a hold of 5000 give 5.5, and 3600 is the
 * most. The end isn't counted in it.
 */
function manifestOf({ document, scopeId, slug, description, category }: DesignedGraphic, fields: TemplateLayerField[]) {
  const { name, durations, layers, sourcePlacement } = document;
  const footage = layers.filter(({ type, visible }) => type === 'video' && visible);
  return manifestSource({
    id: `com.torva.designer.${scopeId}.${slug}`,
    name,
    description: description || document.description,
    author: 'Torva OGRAPH Designer',
    actionDurations: [
      { type: 'playAction', duration: durations.start },
      { type: 'stopAction', duration: durations.end },
    ],
    fields,
    placement: sourcePlacement,
    category,
    vendor: {
      designerVersion: 1,
      referenceVideos: footage.map(({ referenceVideo }) => referenceVideo),
      designerDurations: durations,
      defaultDuration: Math.min(3600, (durations.start + durations.hold) / 1000),
    },
  });
}

/** Texts first, then what nested graphics take. A name that comes again keeps its place and takes the new meaning. */
function fieldsOf(layers: DesignerLayer[]): TemplateLayerField[] {
  const texts = layers.filter(({ editableField }) => editableField).map(textField);
  const fields = [...texts, ...layers.flatMap(({ templateFields }) => templateFields)];
  // A `Map` leaves a repeated key where it first stood: texts `a`, `b` and then a template's `a`
  // give the template's `a`, then `b`.
  return [...new Map(fields.map((field) => [field.name, field])).values()];
}

const textField = ({ fieldName, name, content }: DesignerLayer): TemplateLayerField => ({
  name: fieldName,
  title: name,
  type: 'string',
  default: content,
});
