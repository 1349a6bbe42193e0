import type { Request } from 'express';
import { parse } from '../../parser/parse.ts';
import type { ApiSource } from '../../repositories/dataSources/ApiSourceRepository.ts';
import type { ApiSourceService } from '../../services/dataSources/ApiSourceService.ts';
import {
  DATA_LIMITS,
  type FetchLimits,
  type SourceAnswer,
  TEST_LIMITS,
} from '../../services/dataSources/fetchSource.ts';
import { messageOf, refusal } from '../../utils/errors.ts';
import { leadingIntegerOrHex } from '../../utils/looseValues.ts';
import { bodyOf, type Handler, plainly, statusOf, telling } from '../answers.ts';

const PREVIEW_CHARACTERS = 4000;

/** An account's HTTP data sources. No answer carries a source's key. */
export class ApiSourceController {
  constructor(private readonly apiSourceService: ApiSourceService) {}

  readonly list = answering('List', 'Failed to fetch sources', (request, response) => {
    response.json({ success: true, sources: this.apiSourceService.getApiSources(request.user!.id) });
  });

  readonly create = answering('Create', 'Failed to create source', (request, response) => {
    const { name, url, key } = sourceOf(request);
    const { auth, ...source } = this.apiSourceService.addApiSource(request.user!.id, name, url, key);
    response.status(201).json({ success: true, source });
  });

  readonly update = answering('Update', 'Failed to update source', (request, response) => {
    const { name, url, key } = sourceOf(request);
    const { id } = this.ownSource(request);
    if (!this.apiSourceService.updateApiSource(id, name, url, key)) throw incomplete();
    response.json({ success: true });
  });

  readonly updateConfig = answering('UpdateConfig', 'Failed to update source config', (request, response) => {
    const { config } = request.body ?? {};
    const presets = typeof config === 'object' ? config : null;
    this.apiSourceService.updateApiSourceConfig(this.ownSource(request).id, presets);
    response.json({ success: true });
  });

  readonly delete = answering('Delete', 'Failed to delete source', (request, response) => {
    this.apiSourceService.deleteApiSource(this.ownSource(request).id);
    response.json({ success: true });
  });

  readonly test = answering('Test', 'Failed to test source', async (request, response) => {
    const { body, truncated, ...answer } = await this.fetch(this.ownSource(request), TEST_LIMITS);
    const preview = body.toString('utf8').slice(0, PREVIEW_CHARACTERS);
    response.json({ success: true, ...answer, bytes: body.length, preview });
  });

  readonly fetchData = answering('fetchData', 'Failed to fetch source data', async (request, response) => {
    const { body, ...answer } = await this.fetch(this.ownSource(request), DATA_LIMITS);
    response.json({ success: true, ...answer, pairs: await parse('sourcePairs', body, answer.contentType) });
  });

  private ownSource(request: Request): ApiSource {
    const source = this.apiSourceService.getApiSource(leadingIntegerOrHex(request.params.id));
    if (source?.user_id !== request.user!.id) throw refusal('Source not found', 404);
    return source;
  }

  private async fetch(source: ApiSource, limits: FetchLimits): Promise<SourceAnswer> {
    const { fetchSource } = await import('../../services/dataSources/fetchSource.ts');
    const answer = await fetchSource({ url: source.url, key: this.apiSourceService.keyOf(source) }, limits);
    if (answer.ok) this.markFetched(source.id);
    return answer;
  }

  private markFetched(id: number): void {
    try {
      this.apiSourceService.updateLastFetched(id);
    } catch (error) {
      console.warn('[ApiSourceController] Failed to update last_fetched:', messageOf(error));
    }
  }
}

const incomplete = () => refusal('Name and URL required');

function sourceOf(request: Request): { name: unknown; url: unknown; key: unknown } {
  const { name, url, auth } = bodyOf(request);
  if (!name || !url) throw incomplete();
  return { name, url, key: auth };
}

/** Answers a failure with its status and text; one without a status with a fixed text. */
const answering = (tag: string, failure: string, handle: Handler) =>
  telling(
    {
      tell: (error) => plainly(error, failure),
      log: (error) => {
        if ((statusOf(error) ?? 409) === 409) console.error(`[ApiSourceController] ${tag} error:`, error);
      },
    },
    handle,
  );
