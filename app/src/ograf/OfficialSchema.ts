import { readFile } from 'node:fs/promises';
import { fileURLToPath } from 'node:url';
import type { ErrorObject, ValidateFunction } from 'ajv/dist/2020.js';
import { messageOf } from '../utils/errors.ts';
import { inside } from '../utils/files/paths.ts';
import { isRecord } from '../utils/looseValues.ts';
import { issue, OGRAF_V1_SCHEMA_URL, SCHEMA_SITE, type ValidationIssue } from './manifestRules.ts';

const SHIPPED_SCHEMAS = fileURLToPath(new URL('../../config/ografSchemas/', import.meta.url));

export interface SchemaOptions {
  /** Whether the manifest is also held against the official schema. On unless false. */
  officialSchema?: boolean;
  /** Whether a schema that can't be had is an error rather than a warning. */
  requireOfficialSchema?: boolean;
}

type FetchSchema = (url: string, init: { signal: AbortSignal }) => Promise<Response>;

interface FetchOptions {
  fetchImpl?: FetchSchema;
  schemaFetchTimeoutMs?: number;
}

/** The schema of the OGraf specification. To hold a manifest against it can take a quarter of a second: this is work for the parser. */
export class OfficialSchema {
  private readonly fetchImpl: FetchSchema;
  private readonly schemaFetchTimeoutMs: number;
  private readonly remoteSchemaCache = new Map<string, object>();
  private officialValidatorPromise: Promise<ValidateFunction> | null = null;

  constructor({ fetchImpl = shippedOrFetched, schemaFetchTimeoutMs = 8000 }: FetchOptions = {}) {
    this.fetchImpl = fetchImpl;
    this.schemaFetchTimeoutMs = schemaFetchTimeoutMs;
  }

  /** What is wrong with a manifest that claims to conform; the others have nothing to keep. */
  async issuesOf(manifest: unknown, options: SchemaOptions = {}): Promise<ValidationIssue[]> {
    if (options.officialSchema === false || !isRecord(manifest) || manifest.$schema !== OGRAF_V1_SCHEMA_URL) return [];
    try {
      await this.getOfficialValidator();
    } catch (error) {
      const message = `Official OGRAPH schema validation was unavailable: ${messageOf(error)}`;
      return [issue(options.requireOfficialSchema ? 'error' : 'warning', 'schema.unavailable', '/$schema', message)];
    }
    return this.validateManifestOfficial(manifest);
  }

  private async validateManifestOfficial(manifest: Record<string, unknown>): Promise<ValidationIssue[]> {
    const validate = await this.getOfficialValidator();
    // Of an earlier draft, and written by our designer; renderers read it.
    const { actionDurations, ...current } = manifest;
    return validate(current) ? [] : (validate.errors ?? []).map(officialIssue);
  }

  /** Compiled once; a failed compilation leaves nothing behind, so that the next call starts afresh. */
  private getOfficialValidator(): Promise<ValidateFunction> {
    this.officialValidatorPromise ??= this.compileOfficialValidator().catch((error) => {
      this.officialValidatorPromise = null;
      throw error;
    });
    return this.officialValidatorPromise;
  }

  private async compileOfficialValidator(): Promise<ValidateFunction> {
    const { Ajv2020 } = await import('ajv/dist/2020.js');
    const ajv = new Ajv2020({
      // Ends at the first one: somebody may have made twenty thousand.
      allErrors: false,
      strict: false,
      validateFormats: false,
      loadSchema: (url) => this.fetchSchema(url.split('#')[0]!),
    });
    return ajv.compileAsync(await this.fetchSchema(OGRAF_V1_SCHEMA_URL));
  }

  private async fetchSchema(url: string): Promise<object> {
    const known = this.remoteSchemaCache.get(url);
    if (known) return known;
    const response = await this.fetchImpl(url, { signal: AbortSignal.timeout(this.schemaFetchTimeoutMs) });
    if (!response.ok) throw new Error(`Schema request failed with HTTP ${response.status}: ${url}`);
    const schema = (await response.json()) as object;
    this.remoteSchemaCache.set(url, schema);
    return schema;
  }
}

/** The published schemas ship with the program, so that an upload never waits for an outside host. */
async function shippedOrFetched(url: string, init: { signal: AbortSignal }): Promise<Response> {
  const shipped = url.startsWith(SCHEMA_SITE) ? inside(SHIPPED_SCHEMAS, url.slice(SCHEMA_SITE.length)) : null;
  return shipped ? new Response(await readFile(shipped)) : fetch(url, init);
}

function officialIssue({ keyword, instancePath, params, message }: ErrorObject): ValidationIssue {
  const property = keyword === 'required' ? params.missingProperty : params.additionalProperty;
  const path = property === undefined ? instancePath || '/' : `${instancePath}/${property}`;
  return issue('error', `schema.${keyword}`, path, message ?? 'Manifest does not match the official OGRAPH schema.');
}
