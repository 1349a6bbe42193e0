import { join } from 'node:path';
import { DEFAULT_SECONDS } from '../../../shared/rundown.ts';
import { numberOf } from '../../ograf/TemplateDescriptor.ts';
import { codeOf, messageOf } from '../../utils/errors.ts';
import { readForeignJson } from '../../utils/files/onDisk.ts';
import { isRecord, recordOf } from '../../utils/looseValues.ts';

/** What a folder says of its templates beside their manifests. */
export const PLACEMENT_FILE = 'template-placement.json';

/** Where nothing names any. */
export const FALLBACK_FIELDS = ['f0', 'f1'];
const FALLBACK_PLACEMENT = '70,70,bottom-left';

/** What its team changed of a graphic's defaults; a folder may hold several graphics, each with its own. */
export function editedDefaults(folder: string, graphic = '') {
  const settings = readSettings(join(folder, PLACEMENT_FILE));
  const { defaultPlacement, defaultDuration } = { ...settings, ...defaultsOf(settings, graphic) };
  return {
    ...(typeof defaultPlacement === 'string' && defaultPlacement ? { defaultPlacement } : {}),
    ...(typeof defaultDuration === 'number' ? { defaultDuration } : {}),
  };
}

/** The part of a folder's settings that is one graphic's own. */
export function defaultsOf({ graphics }: Record<string, unknown>, graphic: string): Record<string, unknown> {
  const own = isRecord(graphics) && Object.hasOwn(graphics, graphic) ? graphics[graphic] : null;
  return recordOf(own);
}

export function pageSettings(stored: Record<string, unknown>) {
  const { defaultValues, defaultPlacement, defaultDuration } = stored;
  return {
    fields: Array.isArray(stored.fields) ? stored.fields.map(String) : FALLBACK_FIELDS,
    defaultValues: recordOf(defaultValues),
    defaultPlacement: typeof defaultPlacement === 'string' && defaultPlacement ? defaultPlacement : FALLBACK_PLACEMENT,
    defaultDuration: numberOf(defaultDuration) ?? DEFAULT_SECONDS,
    valuesArray: stored.valuesArray ?? null,
    textArray: stored.textArray ?? null,
    lineupArray: stored.lineupArray ?? null,
    suggestedText: stored.suggestedText ?? null,
  };
}

export function readSettings(path: string): Record<string, unknown> {
  try {
    const stored = readForeignJson(path);
    return recordOf(stored);
  } catch (error) {
    if (codeOf(error) !== 'ENOENT') console.warn(`Warning: Could not load ${path}: ${messageOf(error)}`);
    return {};
  }
}
