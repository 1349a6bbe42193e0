/*
 * Turns a manifest of unknown shape into a descriptor in which missing or malformed values have
 * fallbacks. The readers recordOf, textOf and numberOf stand between the raw values and the
 * result, and the default duration and the position contract are worked out by functions that can
 * also be called alone. Conformance isn't judged here: the issues handed in decide the format. A
 * finished descriptor holds local paths, which the last two functions take out.
 */
import { basename, dirname, resolve } from 'node:path';
import { DEFAULT_SECONDS } from '../../shared/rundown.ts';
import { copyOf, getSchemaDefaults } from '../../shared/schemaDefaults.ts';
import { isRecord, recordOf } from '../utils/looseValues.ts';
import { issue, type ValidationIssue } from './manifestRules.ts';

export { getSchemaDefaults };

export type TemplateSource = 'system' | 'user';
type Properties = Record<string, unknown>;

/**
 * The property is null whenever the renderer moves the element. It is also null when the editor
 * demands graphic-data but no placement property is declared or found.
 */
export interface PositionContract {
  /** The placement is written into the graphic's data, or the renderer moves the whole element. */
  mode: 'graphic-data' | 'instance-transform';
  /** The data property that carries the placement. */
  property: string | null;
  /** "x,y,origin" */
  defaultPlacement: string;
}

/**
 * A missing default key means that the schema gives none, which differs from a default of null.
 */
export interface DescriptorField {
  name: string;
  title: string;
  description: string;
  type: unknown;
  hidden: boolean;
  default?: unknown;
}

/** What a graphic is, where it is served, what it takes and whether it conforms to OGraf v1. */
export interface TemplateDescriptor {
  descriptorVersion: 1;
  /**
   * Source, id and version joined by colons, with the file name in place of a missing id.
   */
  key: string;
  /**
   * One issue of level "error" makes it legacy; warnings don't.
   */
  format: 'ograf-v1' | 'torva-legacy';
  source: TemplateSource;
  /** The template scope a user graphic belongs to. */
  ownerId: string | null;
  id: string | null;
  version: string | null;
  name: string;
  description: string;
  manifestPath: string;
  resourceRoot: string;
  manifestUrl: string | null;
  mainUrl: string | null;
  main: string | null;
  schema: Properties;
  fields: DescriptorField[];
  defaultData: unknown;
  /** Seconds. */
  defaultDuration: number;
  referenceVideos: unknown;
  designerDurations: unknown;
  position: PositionContract;
  capabilities: {
    realTime: boolean;
    nonRealTime: boolean;
    stepCount: unknown;
    customActions: unknown;
    actionDurations: unknown;
    renderRequirements: unknown;
  };
  integration: { adapter: string | null; legacyEntry: string | null; createdInTorva: boolean };
  thumbnails: unknown;
  validation: { strict: boolean; issues: ValidationIssue[] };
}

/** All that can be told of a manifest that couldn't be read. */
export interface UnreadableDescriptor {
  descriptorVersion: 1;
  format: 'invalid';
  source: TemplateSource;
  manifestPath: string;
  validation: { strict: false; issues: ValidationIssue[] };
}

export type AnyDescriptor = TemplateDescriptor | UnreadableDescriptor;
/**
 * For an unreadable descriptor only manifestPath goes, as it has no resourceRoot.
 */
export type PublicDescriptor<Descriptor> = Omit<Descriptor, 'manifestPath' | 'resourceRoot'>;

export interface DescriptorOptions {
  manifest: unknown;
  manifestPath: string;
  source?: TemplateSource | undefined;
  ownerId?: string | null | undefined;
  issues?: ValidationIssue[];
  manifestUrl?: string | null;
  mainUrl?: string | null;
}

/**
 * Numbers become text, so a version written as 2 reads "2". Booleans, records and lists give null.
 */
const textOf = (value: unknown): string | null =>
  typeof value === 'string' || typeof value === 'number' ? String(value) : null;

/** A number, also one written as text; null for everything else. */
export function numberOf(value: unknown): number | null {
  // Blank text is caught first, because Number('') is 0. So " 7 " gives 7, while "", "7s" and
  // "Infinity" give null.
  const number = textOf(value)?.trim() ? Number(value) : Number.NaN;
  return Number.isFinite(number) ? number : null;
}

/**
 * Each level goes through recordOf, so a manifest or schema of the wrong kind yields no properties
 * instead of throwing.
 */
function dataProperties(manifest: unknown): Properties {
  return recordOf(recordOf(recordOf(manifest).schema).properties);
}

function placementObjectToString(placement: unknown): string | null {
  if (!isRecord(placement)) return null;
  // The names left and bottom step in where x or y is missing or null. Both numbers are needed: {
  // x: 100 } alone gives null, and the caller's fallback applies. Zero is a valid coordinate.
  const x = numberOf(placement.x ?? placement.left);
  const y = numberOf(placement.y ?? placement.bottom);
  return x === null || y === null ? null : `${x},${y},${placement.origin || 'bottom-left'}`;
}

function getDefaultPlacement(manifest: unknown): string | null {
  // The defaults may stand on the placement as a whole or on its single properties: x with default
  // 1 and y with default 2 give "1,2,bottom-left".
  return placementObjectToString(getSchemaDefaults(dataProperties(manifest).placement));
}

/** Seconds that the graphic stays on air unless its row says otherwise. */
export function getDefaultDuration(manifest: unknown): number {
  // The vendor's own setting comes first and is in seconds, zero included. A negative or
  // unreadable one counts as not set.
  const { v_torva: vendor, actionDurations } = recordOf(manifest);
  const own = numberOf(recordOf(vendor).defaultDuration);
  if (own !== null && own >= 0) return own;
  // The first play action with a usable duration wins, and one without is passed over. These
  // durations are in milliseconds, so 2500 gives 2.5.
  for (const action of Array.isArray(actionDurations) ? actionDurations.map(recordOf) : []) {
    const duration = action.type === 'playAction' ? numberOf(action.duration) : null;
    if (duration !== null && duration >= 0) return duration / 1000;
  }
  return DEFAULT_SECONDS;
}

export function getPositionContract(manifest: unknown): PositionContract {
  const editor = recordOf(recordOf(recordOf(manifest).v_torva).editor);
  // A property named in the editor settings outranks the schema and needn't exist there. Empty
  // text counts as not named.
  const declared = textOf(editor.positionProperty) || (takesPlacement(manifest) ? 'placement' : null);
  // A valid explicit mode wins. Any other value is ignored, and the mode then follows from whether
  // a property was found.
  const mode = positionMode(editor.positionMode) ?? (declared ? 'graphic-data' : 'instance-transform');
  const inData = mode === 'graphic-data';
  return {
    mode,
    property: inData ? declared : null,
    defaultPlacement: getDefaultPlacement(manifest) ?? (inData ? '70,70,bottom-left' : '0,0,top-left'),
  };
}

/** Others call a choice of "left" or "right" a placement too. */
function takesPlacement(manifest: unknown): boolean {
  const properties = dataProperties(manifest);
  // A missing type counts as "object", also when there is no placement at all, which is why the
  // key itself is checked below.
  const { type = 'object' } = recordOf(properties.placement);
  return Object.hasOwn(properties, 'placement') && type === 'object';
}

function positionMode(value: unknown): PositionContract['mode'] | null {
  return value === 'graphic-data' || value === 'instance-transform' ? value : null;
}

/** The page that a manifest stands for. */
export const legacyEntryOf = (manifest: unknown) => textOf(recordOf(recordOf(manifest).v_torva).legacyEntry);

/**
 * Expects the manifest already parsed and its issues already collected. It keeps a manifest with
 * errors and only marks it, so older graphics still get a whole descriptor.
 */
export function buildTemplateDescriptor(options: DescriptorOptions): TemplateDescriptor {
  const manifest = recordOf(options.manifest);
  const vendor = recordOf(manifest.v_torva);
  const manifestPath = resolve(options.manifestPath);
  const fileName = basename(manifestPath);
  const source = options.source ?? 'system';
  const issues = options.issues ?? [];
  // True for an empty list, so a caller who leaves the issues out gets "ograf-v1".
  const strict = issues.every(({ level }) => level !== 'error');
  // An empty id stays empty in the descriptor, but the key uses the file name instead: a user's
  // lower.ograf.json without id and version gets "user:lower.ograf.json:unversioned".
  const [id, version] = [textOf(manifest.id), textOf(manifest.version)];
  return {
    descriptorVersion: 1,
    key: `${source}:${id || fileName}:${version || 'unversioned'}`,
    format: strict ? 'ograf-v1' : 'torva-legacy',
    source,
    ownerId: options.ownerId ?? null,
    id,
    version,
    name: textOf(manifest.name) || fileName.replace(/\.ograf\.json$/, ''),
    description: textOf(manifest.description) ?? '',
    manifestPath,
    resourceRoot: dirname(manifestPath),
    manifestUrl: options.manifestUrl ?? null,
    mainUrl: options.mainUrl ?? null,
    main: textOf(manifest.main),
    schema: isRecord(manifest.schema) ? copyOf(manifest.schema) : { type: 'object', properties: {} },
    fields: Object.entries(dataProperties(manifest)).map(([name, property]) => fieldOf(name, recordOf(property))),
    defaultData: getSchemaDefaults(manifest.schema) ?? {},
    defaultDuration: getDefaultDuration(manifest),
    referenceVideos: copyOf(vendor.referenceVideos) ?? [],
    designerDurations: copyOf(vendor.designerDurations) ?? null,
    position: getPositionContract(manifest),
    capabilities: {
      realTime: manifest.supportsRealTime === true,
      nonRealTime: manifest.supportsNonRealTime === true,
      stepCount: manifest.stepCount ?? 1,
      customActions: copyOf(manifest.customActions) ?? [],
      actionDurations: copyOf(manifest.actionDurations) ?? [],
      renderRequirements: copyOf(manifest.renderRequirements) ?? [],
    },
    integration: {
      adapter: textOf(vendor.adapter),
      legacyEntry: legacyEntryOf(manifest),
      createdInTorva: vendor.createdInTorva === true,
    },
    thumbnails: copyOf(manifest.thumbnails) ?? [],
    validation: { strict, issues: copyOf(issues) },
  };
}

/**
 * Empty text counts as missing for the title, which falls back to the label and then to the
 * property's name. The default key is added only where the property has one, so that a default of
 * null survives.
 */
function fieldOf(name: string, property: Properties): DescriptorField {
  return {
    name,
    title: textOf(property.title) || textOf(property.label) || name,
    description: textOf(property.description) ?? '',
    type: copyOf(property.type) ?? null,
    hidden: property.hidden === true,
    ...(Object.hasOwn(property, 'default') ? { default: copyOf(property.default) } : {}),
  };
}

/**
 * Has the path as it was given, whereas buildTemplateDescriptor makes it absolute. The message
 * becomes the one issue, at the root of the manifest.
 */
export function unreadableDescriptor(
  manifestPath: string,
  source: TemplateSource | undefined,
  message: string,
): UnreadableDescriptor {
  return {
    descriptorVersion: 1,
    format: 'invalid',
    source: source ?? 'system',
    manifestPath,
    validation: { strict: false, issues: [issue('error', 'manifest.parse', '/', message)] },
  };
}

/** A copy without the places on this computer. */
export function toPublicTemplateDescriptor<Descriptor extends AnyDescriptor>(descriptor: Descriptor) {
  return withoutPaths(copyOf(descriptor));
}

/**
 * Drops the two paths from a new outer object, but its nested values are still those of the
 * descriptor. A caller who means to change them needs toPublicTemplateDescriptor, which copies
 * first.
 */
export function withoutPaths<Descriptor extends AnyDescriptor>(descriptor: Descriptor): PublicDescriptor<Descriptor> {
  // The cast adds an optional resourceRoot, since only one of the two kinds of descriptor has it.
  const { manifestPath, resourceRoot, ...visible } = descriptor as Descriptor & { resourceRoot?: string };
  return visible;
}
