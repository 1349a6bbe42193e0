import { readFile } from 'node:fs/promises';
import { dirname, resolve } from 'node:path';
import { setImmediate } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import type { ErrorObject, ValidateFunction } from 'ajv/dist/2020.js';
import { issue, type ManifestPlace, manifestIssues, type ValidationIssue } from '../../ograf/manifestRules.ts';
import { moduleIssues } from '../../ograf/moduleRules.ts';
import { parse } from '../../parser/parse.ts';
import { messageOf, type ServiceError } from '../../utils/errors.ts';
import { readForeignJson } from '../../utils/files/onDisk.ts';
import { inside } from '../../utils/files/paths.ts';
import { isRecord, recordOf } from '../../utils/looseValues.ts';
import { type Examined, stampOf, unreadable } from './examineGraphic.ts';

export type { ValidationIssue } from '../../ograf/manifestRules.ts';
export { REQUIRED_GRAPHIC_METHODS, REQUIRED_NON_REAL_TIME_METHODS } from '../../ograf/moduleRules.ts';

const SCHEMA_SITE = 'https://ograf.ebu.io/v1/specification/json-schemas/';
export const OGRAF_V1_SCHEMA_URL = `${SCHEMA_SITE}graphics/schema.json`;
const SHIPPED_SCHEMAS = fileURLToPath(new URL('../../../config/ografSchemas/', import.meta.url));

export interface ValidationReport {
  manifestPath: string;
  manifest: unknown;
  valid: boolean;
  strict: boolean;
  issues: ValidationIssue[];
}

export interface SchemaOptions {
  /** Whether the manifest is also held against the official schema. On unless false. */
  officialSchema?: boolean;
  /** Whether a schema that can't be had is an error rather than a warning. */
  requireOfficialSchema?: boolean;
}

type FetchSchema = (url: string, init: { signal: AbortSignal }) => Promise<Response>;

interface ValidationServiceOptions {
  schemaUrl?: string;
  fetchImpl?: FetchSchema;
  schemaFetchTimeoutMs?: number;
}

/** Decides whether a folder holds a conforming OGraf v1 graphic. */
export class OgrafValidationService {
  private readonly schemaUrl: string;
  private readonly fetchImpl: FetchSchema;
  private readonly schemaFetchTimeoutMs: number;
  private readonly remoteSchemaCache = new Map<string, object>();
  private officialValidatorPromise: Promise<ValidateFunction> | null = null;

  constructor(options: ValidationServiceOptions = {}) {
    this.schemaUrl = options.schemaUrl ?? OGRAF_V1_SCHEMA_URL;
    this.fetchImpl = options.fetchImpl ?? shippedOrFetched;
    this.schemaFetchTimeoutMs = options.schemaFetchTimeoutMs ?? 8000;
  }

  readManifest(manifestPath: string): unknown {
    return readForeignJson(manifestPath);
  }

  /** A manifest with its structure and its module checked, away from the loop. Fails only where nothing can be read now. */
  async examine(manifestPath: string): Promise<Examined> {
    const stamp = stampOf(manifestPath);
    return parse('graphic', manifestPath, this.schemaUrl).catch((error) => {
      if ((error as ServiceError).statusCode === 503) throw error;
      return unreadable(stamp, error);
    });
  }

  validateManifestStructure(manifest: unknown, place: ManifestPlace = {}): ValidationIssue[] {
    return manifestIssues(manifest, this.schemaUrl, { ...place, resourceRoot: resourceRootOf(place) });
  }

  validateModuleSource(manifest: unknown, place: ManifestPlace = {}): ValidationIssue[] {
    return moduleIssues(manifest, resourceRootOf(place));
  }

  async fetchSchema(url: string): Promise<object> {
    const known = this.remoteSchemaCache.get(url);
    if (known) return known;
    const response = await this.fetchImpl(url, { signal: AbortSignal.timeout(this.schemaFetchTimeoutMs) });
    if (!response.ok) throw new Error(`Schema request failed with HTTP ${response.status}: ${url}`);
    const schema = (await response.json()) as object;
    this.remoteSchemaCache.set(url, schema);
    return schema;
  }

  /** Compiled once; a failed compilation leaves nothing behind, so that the next call starts afresh. */
  getOfficialValidator(): Promise<ValidateFunction> {
    this.officialValidatorPromise ??= this.compileOfficialValidator().catch((error) => {
      this.officialValidatorPromise = null;
      throw error;
    });
    return this.officialValidatorPromise;
  }

  async validateManifestOfficial(manifest: unknown): Promise<ValidationIssue[]> {
    const validate = await this.getOfficialValidator();
    // Of an earlier draft, and written by our designer; renderers read it.
    const { actionDurations, ...current } = recordOf(manifest);
    return validate(isRecord(manifest) ? current : manifest) ? [] : (validate.errors ?? []).map(officialIssue);
  }

  async validatePackage(manifestPath: string, options: SchemaOptions = {}): Promise<ValidationReport> {
    const path = resolve(manifestPath);
    const { manifest, issues, fault } = await this.examine(path);
    if (fault !== undefined) return reportOf(path, null, [issue('error', 'manifest.parse', '/', fault)]);
    return reportOf(path, manifest, [...issues, ...(await this.officialIssues(manifest, options))]);
  }

  private async officialIssues(manifest: unknown, options: SchemaOptions): Promise<ValidationIssue[]> {
    if (options.officialSchema === false || !isRecord(manifest) || manifest.$schema !== this.schemaUrl) return [];
    try {
      await this.getOfficialValidator();
    } catch (error) {
      const message = `Official OGRAPH schema validation was unavailable: ${messageOf(error)}`;
      return [issue(options.requireOfficialSchema ? 'error' : 'warning', 'schema.unavailable', '/$schema', message)];
    }
    return this.validateManifestOfficial(manifest);
  }

  private async compileOfficialValidator(): Promise<ValidateFunction> {
    const { Ajv2020 } = await import('ajv/dist/2020.js');
    const ajv = new Ajv2020({
      allErrors: true,
      strict: false,
      validateFormats: false,
      loadSchema: (url) => this.fetchSchema(url.split('#')[0]!),
    });
    // Piece by piece, vocabularies before the schema that joins them: all at once would hold the loop for over a frame.
    for (const id of Object.keys(ajv.schemas).reverse()) {
      ajv.getSchema(id);
      await setImmediate();
    }
    return ajv.compileAsync(await this.fetchSchema(this.schemaUrl));
  }
}

/** The published schemas ship with the program, so that an upload never waits for an outside host. */
async function shippedOrFetched(url: string, init: { signal: AbortSignal }): Promise<Response> {
  const shipped = url.startsWith(SCHEMA_SITE) ? inside(SHIPPED_SCHEMAS, url.slice(SCHEMA_SITE.length)) : null;
  return shipped ? new Response(await readFile(shipped)) : fetch(url, init);
}

function resourceRootOf({ manifestPath, resourceRoot }: ManifestPlace): string | undefined {
  return resourceRoot || (manifestPath ? dirname(manifestPath) : undefined);
}

function officialIssue({ keyword, instancePath, params, message }: ErrorObject): ValidationIssue {
  const property = keyword === 'required' ? params.missingProperty : params.additionalProperty;
  const path = property === undefined ? instancePath || '/' : `${instancePath}/${property}`;
  return issue('error', `schema.${keyword}`, path, message ?? 'Manifest does not match the official OGRAPH schema.');
}

function reportOf(manifestPath: string, manifest: unknown, found: ValidationIssue[]): ValidationReport {
  const unique = new Map(found.map((one) => [JSON.stringify([one.level, one.code, one.path, one.message]), one]));
  const issues = [...unique.values()];
  const valid = issues.every(({ level }) => level !== 'error');
  return { manifestPath, manifest, valid, strict: valid, issues };
}
