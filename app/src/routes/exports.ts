/*
 * Records a film of a graphic on request and answers when the file is finished. In the desktop a
 * request may bring a jobId; the job kept under it collects the recorder's progress, which one
 * route reads, and another route cancels it while the first request still waits. Elsewhere there
 * are no jobs, and the film stops when its caller's connection closes. Finished films are served
 * under /exports.
 */
import { basename } from 'node:path';
import express, { type Request, type Response } from 'express';
import type { ExportResult, FilmsUnderWay } from '../../shared/exports.ts';
import { NO_SESSION } from '../../shared/session.ts';
import { config, isDesktopRuntime } from '../config/index.ts';
import { bodyOf, statusOf } from '../controllers/answers.ts';
import { portOf } from '../listening.ts';
import { callerOf, isFromThisComputer, isLocalOperator } from '../middleware/localOperator.ts';
import type { AnyDescriptor, PublicDescriptor, TemplateDescriptor } from '../ograf/TemplateDescriptor.ts';
import type { UserRecord } from '../repositories/UserRepository.ts';
import { cancelJob, type ExportJob, ExportJobs, isCancel } from '../services/export/ExportJobs.ts';
import type { ExportOptions } from '../services/export/exportTypes.ts';
import { keptFilmName } from '../services/export/keptFilms.ts';
import { RecorderService } from '../services/export/RecorderService.ts';
import { readExportRequest } from '../services/export/readExportRequest.ts';
import { messageOf, refusal, toldOf } from '../utils/errors.ts';
import { asText } from '../utils/looseValues.ts';
import type { ServerContext } from './context.ts';

/** Graphics become films; whoever asked for one in the desktop can follow it, and cancel it. */
export function registerExports(server: ServerContext): void {
  const { app, auth, container } = server;
  // The port comes from a function, asked for when needed: the server may not be listening yet
  // while routes are registered.
  const recorder = new RecorderService(config, () => portOf(container.resolve('httpServer')));
  const jobs = new ExportJobs();

  app.get('/api/record-progress', auth.requireAuth(), (_request, response) => {
    if (isDesktopRuntime()) response.json({ underWay: recorder.underWay } satisfies FilmsUnderWay);
    else response.status(404).end();
  });
  app.get('/api/record-progress/:jobId', auth.requireAuth(), (request, response) =>
    answerAbout(jobs, request, response, ({ publicState }) => publicState),
  );
  app.post('/api/record-cancel/:jobId', auth.requireAuth(), (request, response) =>
    answerAbout(jobs, request, response, (job) => {
      cancelJob(job);
      return { status: 'ok' };
    }),
  );
  app.get('/api/playlist-by-token', (request, response) => {
    response.json(container.resolve('playlistService').getUserPlaylist(auth.holderOfHeader(request).id));
  });

  app.post('/api/record', async (request, response) => {
    // No requireAuth stands before this route, since a render token will do as well; accountOf
    // refuses whoever has neither.
    const { id } = accountOf(server, request);
    const film = readExportRequest(bodyOf(request));
    const templateDescriptor = await descriptorOf(server, id, film.template);
    const font = container.resolve('lookSettings').loadGlobalFontForUser(id);
    const job = jobFor(jobs, request);
    // A job is stopped through its own controller, a desktop film without a job runs to its end,
    // and elsewhere a closed connection stops the film.
    const signal = job?.controller.signal ?? (isDesktopRuntime() ? undefined : hangUpOf(response));
    try {
      // Later members win: placeFor overrides what the film itself says, while a font among the
      // film's own fields replaces the account's font.
      const outputFile = await recorder.record({
        ...film,
        ...placeFor(request, id),
        account: id,
        fields: { ...(font ? { font } : {}), ...film.fields },
        templateDescriptor,
        signal,
        // Writes into the very object that the progress route sends; status comes last, so nothing
        // in progress replaces it.
        onProgress: (progress) => job && Object.assign(job.publicState, progress, { status: 'running' }),
      });
      const filename = basename(outputFile);
      if (job) jobs.complete(job, { filename, outputFile });
      response.json({ status: 'ok', file: `/exports/${filename}`, filename, outputFile } satisfies ExportResult);
    } catch (error) {
      if (job) jobs.fail(job, error);
      if (isCancel(error)) console.log(`[RecordAPI] ${messageOf(error)}`);
      else console.error('[RecordAPI]', error);
      // A cancelled film gives 499 to the request that is still waiting here; the cancel request
      // has its own answer.
      response.status(isCancel(error) ? 499 : (statusOf(error) ?? 500)).json({ error: toldOf(error) });
    }
  });

  app.use('/exports', express.static(config.paths.exports));
}

/** Nobody else learns where a film lies, so without its caller it is made for nobody. */
function hangUpOf(response: Response): AbortSignal {
  const hangUp = new AbortController();
  // The event also comes after a complete answer, but then the recording is over and the abort
  // stops nothing.
  response.once('close', () => hangUp.abort());
  return hangUp.signal;
}

/** A render token counts before a session: outside systems send it. */
function accountOf(server: ServerContext, request: Request): UserRecord {
  // A header that is there, even an empty one, settles it: there is no falling back to the
  // session.
  if (request.get('X-Render-Token') !== undefined) return server.auth.holderOfHeader(request);
  if (!request.user) throw refusal(NO_SESSION, 401);
  return request.user;
}

async function descriptorOf({ container }: ServerContext, userId: number, filename: string) {
  const { scopeId } = await container.resolve('templateScopes').resolveTemplateScope(userId);
  const templates = await container.resolve('templateService').getTemplates(userId, scopeId);
  // An unknown template and one of another format both end as null, not as an error.
  const descriptor = templates.find((template) => template.filename === filename)?.templateDescriptor ?? null;
  return isOgraf(descriptor) ? descriptor : null;
}

const isOgraf = (
  descriptor: PublicDescriptor<AnyDescriptor> | null,
): descriptor is PublicDescriptor<TemplateDescriptor> => descriptor?.format === 'ograf-v1';

function jobFor(jobs: ExportJobs, request: Request): ExportJob | undefined {
  const jobId = asText(bodyOf(request).jobId);
  // Without a jobId the film is made all the same, but it can't be followed or cancelled by these
  // routes.
  return isDesktopRuntime() && jobId ? jobs.begin(jobId) : undefined;
}

/** Only who sits at this computer says where on it something is written. */
function placeFor(request: Request, account: number): Pick<ExportOptions, 'outputDir' | 'baseName' | 'isOperators'> {
  // Here an outputDir or baseName in the body is ignored.
  if (!isDesktopRuntime()) return { baseName: keptFilmName(account) };
  const outputDir = asText(bodyOf(request).outputDir);
  const baseName = asText(bodyOf(request).baseName);
  const isOperator = isFromThisComputer(request) && isLocalOperator(callerOf(request));
  // An outputDir from anyone else is dropped without an error. Spreading false or an empty string
  // adds nothing, so such members are missing rather than empty.
  return { isOperators: isOperator, ...(outputDir && isOperator && { outputDir }), ...(baseName && { baseName }) };
}

function answerAbout(jobs: ExportJobs, request: Request, response: Response, answer: (job: ExportJob) => object) {
  if (!isDesktopRuntime()) {
    response.status(404).end();
    return;
  }
  const job = jobs.getRecordJob(request.params.jobId);
  // Comes before answer is called, so a cancel for an unknown id changes nothing.
  if (!job) throw refusal('Export job not found', 404);
  response.json(answer(job));
}
