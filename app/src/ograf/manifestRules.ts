/*
 * Checks a parsed OGraf manifest against fixed rules and gives back a list of issues instead of
 * throwing. `manifestIssues` first makes sure that it has a record, then joins the answers of
 * small checks that don't build on each other, so one run reports faults in several fields at
 * once. Of these only the check of `main` looks at the disk, and only with a resource root. The
 * module rules share `issue` and `moduleFile`, and so report in the same shape and look for the
 * same file.
 */
import { resolve } from 'node:path';
import { isFile } from '../utils/files/onDisk.ts';
import { inside } from '../utils/files/paths.ts';
import { isRecord } from '../utils/looseValues.ts';

export interface ValidationIssue {
  level: 'error' | 'warning';
  /** `manifest.<rule>`, `module.<rule>` or `schema.<keyword>`. */
  code: string;
  /** JSON Pointer into the manifest; empty for the manifest's file name. */
  path: string;
  message: string;
}

/** Where a manifest lies. Without a resource root the rules that look at files are left out. */
export interface ManifestPlace {
  manifestPath?: string;
  resourceRoot?: string;
}

export const SCHEMA_SITE = 'https://ograf.ebu.io/v1/specification/json-schemas/';
export const OGRAF_V1_SCHEMA_URL = `${SCHEMA_SITE}graphics/schema.json`;

const REQUIRED_MANIFEST_FIELDS = ['$schema', 'id', 'name', 'main', 'supportsRealTime', 'supportsNonRealTime'];
const STANDARD_MANIFEST_FIELDS = new Set([
  ...REQUIRED_MANIFEST_FIELDS,
  'version',
  'description',
  'author',
  'customActions',
  'actionDurations',
  'schema',
  'stepCount',
  'renderRequirements',
  'thumbnails',
]);

export function issue(level: ValidationIssue['level'], code: string, path: string, message: string): ValidationIssue {
  return { level, code, path, message };
}

const error = (rule: string, path: string, message: string) => issue('error', `manifest.${rule}`, path, message);
/**
 * Whitespace alone counts as empty, but the value itself isn't trimmed for whoever uses it later.
 */
const isFilledText = (value: unknown): value is string => typeof value === 'string' && value.trim() !== '';

/** What is wrong with a manifest as such, the module's text left aside. */
export function manifestIssues(manifest: unknown, place: ManifestPlace): ValidationIssue[] {
  // The other checks read fields, so for a list, a text or null this issue stands alone.
  if (!isRecord(manifest)) return [error('not_object', '/', 'Manifest must be a JSON object.')];
  return [
    ...keyIssues(manifest),
    ...identityIssues(manifest),
    ...mainIssues(manifest.main, place.resourceRoot),
    ...renderModeIssues(manifest),
    ...contentIssues(manifest),
    ...customActionIssues(manifest.customActions),
    ...listIssues(manifest),
    ...fileNameIssues(place.manifestPath),
  ];
}

function keyIssues(manifest: Record<string, unknown>): ValidationIssue[] {
  // Asks only whether the key is there. `id: null` passes here and is caught by `identityIssues`;
  // a manifest without `id` gets both `manifest.required` and `manifest.id`.
  const issues = REQUIRED_MANIFEST_FIELDS.filter((field) => !Object.hasOwn(manifest, field)).map((field) =>
    error('required', `/${field}`, `Missing required manifest field "${field}".`),
  );
  // The comparison is exact: another version or a trailing slash is an error, and a missing
  // `$schema` is reported here as well as above.
  if (manifest.$schema !== OGRAF_V1_SCHEMA_URL) {
    issues.push(error('schema_url', '/$schema', `Manifest $schema must be "${OGRAF_V1_SCHEMA_URL}".`));
  }
  for (const key of Object.keys(manifest)) {
    if (STANDARD_MANIFEST_FIELDS.has(key) || key.startsWith('v_')) continue;
    const message = `Non-standard manifest field "${key}" must be removed or renamed with a "v_" prefix.`;
    issues.push(error('vendor_prefix', `/${key}`, message));
  }
  return issues;
}

function identityIssues({ id, name }: Record<string, unknown>): ValidationIssue[] {
  const issues: ValidationIssue[] = [];
  if (!isFilledText(id)) issues.push(error('id', '/id', 'Graphic id must be a non-empty string.'));
  else if (id.includes('/')) issues.push(error('id_slash', '/id', 'Graphic id must not contain "/".'));
  if (!isFilledText(name)) issues.push(error('name', '/name', 'Graphic name must be a non-empty string.'));
  return issues;
}

function mainIssues(main: unknown, resourceRoot: string | undefined): ValidationIssue[] {
  if (!isFilledText(main)) return [error('main', '/main', 'Manifest main must reference a JavaScript module.')];
  // Without a root nothing can be looked up, and a file that was found needs no further question.
  // What follows only tells the two reasons for a miss apart.
  if (!resourceRoot || moduleFile(main, resourceRoot)) return [];
  // A `main` such as `.` resolves to the package folder itself. The second comparison makes that
  // `main_missing`, whatever `inside` says of the folder, while `../other.mjs` is
  // `main_traversal`.
  const staysInside = inside(resourceRoot, main) || resolve(resourceRoot, main) === resolve(resourceRoot);
  return staysInside
    ? [error('main_missing', '/main', `Referenced module was not found: ${main}`)]
    : [error('main_traversal', '/main', 'Manifest main must stay inside the graphic package.')];
}

/** The file that `main` names, or null when it is missing, no file, or outside the graphic's folder. */
export function moduleFile(main: string, resourceRoot: string): string | null {
  const file = inside(resourceRoot, main);
  return file && isFile(file) ? file : null;
}

function renderModeIssues(manifest: Record<string, unknown>): ValidationIssue[] {
  const issues = ['supportsRealTime', 'supportsNonRealTime']
    .filter((key) => typeof manifest[key] !== 'boolean')
    .map((key) => error('render_support_type', `/${key}`, `${key} must be a boolean.`));
  // Compares with `false` itself, because a missing or mistyped flag already has its own issue:
  // `false` beside `"no"` gives one `render_support_type` and no `no_render_mode`.
  if (manifest.supportsRealTime === false && manifest.supportsNonRealTime === false) {
    issues.push(error('no_render_mode', '/', 'At least one rendering mode must be supported.'));
  }
  return issues;
}

function contentIssues({ author, stepCount, schema }: Record<string, unknown>): ValidationIssue[] {
  const issues: ValidationIssue[] = [];
  // Only `undefined` counts as left out in these three checks; `author: null` is reported.
  if (author !== undefined && !(isRecord(author) && isFilledText(author.name))) {
    issues.push(error('author', '/author', 'Author must be an object with a non-empty name.'));
  }
  // -1 and 0 pass; -2, 1.5 and the text "3" don't, since `Number.isInteger` is false for anything
  // but a number.
  if (stepCount !== undefined && !(Number.isInteger(stepCount) && (stepCount as number) >= -1)) {
    const message = 'stepCount must be an integer greater than or equal to -1.';
    issues.push(error('step_count', '/stepCount', message));
  }
  if (schema !== undefined && !(isRecord(schema) && schema.type === 'object')) {
    const message = 'Graphic data schema must be an object schema with type "object".';
    issues.push(error('data_schema', '/schema', message));
  }
  return issues;
}

function customActionIssues(actions: unknown): ValidationIssue[] {
  if (actions === undefined) return [];
  if (!Array.isArray(actions)) return [error('custom_actions', '/customActions', 'customActions must be an array.')];
  // Ids seen so far, in list order. The first holder of an id is fine and each later one is
  // reported: `a`, `b`, `a` gives a single issue at `/customActions/2/id`.
  const known = new Set<string>();
  // `flatMap` takes a lone issue as well as an empty list, so a good action adds nothing.
  return actions.flatMap((action: unknown, index) => {
    const path = `/customActions/${index}/id`;
    const id = isRecord(action) ? action.id : undefined;
    if (typeof id !== 'string' || id === '') return error('custom_action_id', path, 'Custom action requires an id.');
    if (known.has(id)) return error('custom_action_duplicate', path, `Duplicate custom action id "${id}".`);
    known.add(id);
    return [];
  });
}

function listIssues(manifest: Record<string, unknown>): ValidationIssue[] {
  // Manifest field to rule code. Only the kind of value is checked, not what the lists hold.
  const rules = {
    actionDurations: 'action_durations',
    renderRequirements: 'render_requirements',
    thumbnails: 'thumbnails',
  };
  return Object.entries(rules)
    .filter(([key]) => manifest[key] !== undefined && !Array.isArray(manifest[key]))
    .map(([key, rule]) => error(rule, `/${key}`, `${key} must be an array.`));
}

function fileNameIssues(manifestPath: string | undefined): ValidationIssue[] {
  if (!manifestPath || manifestPath.endsWith('.ograf.json')) return [];
  return [error('filename', '', 'Manifest filename must end with ".ograf.json".')];
}
