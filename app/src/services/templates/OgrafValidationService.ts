/*
 * Has a graphic's manifest and module parsed and checked against the OGraf v1 rules, and hands
 * back the issues. Examining a graphic for the catalog and validating one that somebody brings
 * share one helper; they differ in the parser function, in the use of the official schema and in
 * the shape of the result. A failed read becomes a fault in the result instead of a rejection,
 * except where the error carries status 503.
 */
import { dirname, resolve } from 'node:path';
import { issue, type ManifestPlace, manifestIssues, type ValidationIssue } from '../../ograf/manifestRules.ts';
import { moduleIssues } from '../../ograf/moduleRules.ts';
import type { SchemaOptions } from '../../ograf/OfficialSchema.ts';
import { parse, parseUpload } from '../../parser/parse.ts';
import type { ServiceError } from '../../utils/errors.ts';
import { readForeignJson } from '../../utils/files/onDisk.ts';
import { type Examined, stampOf, unreadable } from './examineGraphic.ts';

export { OGRAF_V1_SCHEMA_URL, type ValidationIssue } from '../../ograf/manifestRules.ts';
export { REQUIRED_GRAPHIC_METHODS, REQUIRED_NON_REAL_TIME_METHODS } from '../../ograf/moduleRules.ts';

export interface ValidationReport {
  manifestPath: string;
  manifest: unknown;
  valid: boolean;
  /**
   * Has the same value as `valid`.
   */
  strict: boolean;
  issues: ValidationIssue[];
}

/** Decides whether a folder holds a conforming OGraf v1 graphic. */
export class OgrafValidationService {
  readManifest(manifestPath: string): unknown {
    return readForeignJson(manifestPath);
  }

  /** A manifest with its structure and its module checked, away from the loop. Fails only where nothing can be read now. */
  examine(manifestPath: string): Promise<Examined> {
    return examinedBy(parse, manifestPath, { officialSchema: false });
  }

  validateManifestStructure(manifest: unknown, place: ManifestPlace = {}): ValidationIssue[] {
    return manifestIssues(manifest, { ...place, resourceRoot: resourceRootOf(place) });
  }

  validateModuleSource(manifest: unknown, place: ManifestPlace = {}): ValidationIssue[] {
    return moduleIssues(manifest, resourceRootOf(place));
  }

  /** The same of a graphic that somebody brings, official schema included. */
  async validatePackage(manifestPath: string, options: SchemaOptions = {}): Promise<ValidationReport> {
    const path = resolve(manifestPath);
    const { manifest, issues, fault } = await examinedBy(parseUpload, path, options);
    if (fault !== undefined) return reportOf(path, null, [issue('error', 'manifest.parse', '/', fault)]);
    return reportOf(path, manifest, issues);
  }
}

async function examinedBy(read: typeof parse, manifestPath: string, schema: SchemaOptions): Promise<Examined> {
  // Taken before reading, so that a file mended meanwhile no longer fits the stamp kept with its
  // fault and is examined again.
  const stamp = stampOf(manifestPath);
  return read('graphic', manifestPath, schema).catch((error) => {
    // A 503 says nothing about the file. Turned into a fault, it would be remembered by the
    // catalog as a broken graphic.
    if ((error as ServiceError).statusCode === 503) throw error;
    return unreadable(stamp, error);
  });
}

function resourceRootOf({ manifestPath, resourceRoot }: ManifestPlace): string | undefined {
  return resourceRoot || (manifestPath ? dirname(manifestPath) : undefined);
}

function reportOf(manifestPath: string, manifest: unknown, found: ValidationIssue[]): ValidationReport {
  // Issues equal in level, code, path and message count once, at the position of the first.
  const unique = new Map(found.map((one) => [JSON.stringify([one.level, one.code, one.path, one.message]), one]));
  const issues = [...unique.values()];
  // An issue of another level than `error` leaves the graphic valid.
  const valid = issues.every(({ level }) => level !== 'error');
  return { manifestPath, manifest, valid, strict: valid, issues };
}
