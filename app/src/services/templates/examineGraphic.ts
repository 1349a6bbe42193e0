import { statSync } from 'node:fs';
import { dirname } from 'node:path';
import { manifestIssues, type ValidationIssue } from '../../ograf/manifestRules.ts';
import { moduleIssues } from '../../ograf/moduleRules.ts';
import { OfficialSchema, type SchemaOptions } from '../../ograf/OfficialSchema.ts';
import { messageOf } from '../../utils/errors.ts';
import { readForeignJson } from '../../utils/files/onDisk.ts';
import { inside } from '../../utils/files/paths.ts';
import { isRecord } from '../../utils/looseValues.ts';

/** What a manifest says and what is wrong with it and its module. */
export interface Examined {
  manifest: unknown;
  issues: ValidationIssue[];
  /** Why the manifest can't be read. */
  fault?: string;
  modulePath: string | null;
  /** Tells whether one of the files has changed since. */
  stamp: string;
}

/** One manifest has room for twenty thousand, and every list of templates would carry them. */
const MOST_ISSUES = 100;

const officialSchema = new OfficialSchema();

/** Reads both files, and a module may have megabytes: this is work for the parser. */
export async function examineGraphic(path: string, schema: SchemaOptions): Promise<Examined> {
  const before = stampOf(path);
  let manifest: unknown;
  try {
    manifest = readForeignJson(path);
  } catch (error) {
    return unreadable(before, error);
  }
  const place = { manifestPath: path, resourceRoot: dirname(path) };
  const main = mainOf(manifest);
  const modulePath = main === null ? null : inside(place.resourceRoot, main);
  const stamp = before + stampOf(modulePath);
  const own = [...manifestIssues(manifest, place), ...moduleIssues(manifest, place.resourceRoot)];
  const issues = [...own.slice(0, MOST_ISSUES), ...(await officialSchema.issuesOf(manifest, schema))];
  return { manifest, issues, modulePath, stamp };
}

export function unreadable(stamp: string, error: unknown): Examined {
  return { manifest: null, issues: [], fault: messageOf(error), modulePath: null, stamp: stamp + stampOf(null) };
}

/** Size and modification time of the files, as one text. */
export function stampOf(...paths: (string | null)[]): string {
  return paths.map(stampOfFile).join('');
}

function stampOfFile(path: string | null): string {
  try {
    const { size, mtimeMs } = statSync(path ?? '');
    return `${size}@${mtimeMs};`;
  } catch {
    return '-;';
  }
}

export function mainOf(manifest: unknown): string | null {
  return isRecord(manifest) && typeof manifest.main === 'string' && manifest.main ? manifest.main : null;
}
