import type { ExportJobState } from '../../../shared/exports.ts';
import { toldOf } from '../../utils/errors.ts';

/** One export that can be followed, and cancelled. */
export interface ExportJob {
  controller: AbortController;
  publicState: ExportJobState;
}

const KEPT_MS = 10 * 60_000;
const ENDED: ExportJobState['status'][] = ['complete', 'cancelled', 'failed'];

/** The exports that somebody follows, by the ids they gave them. */
export class ExportJobs {
  private readonly recordJobs = new Map<string, ExportJob>();

  getRecordJob(jobId: unknown): ExportJob | undefined {
    return this.recordJobs.get(String(jobId ?? ''));
  }

  begin(jobId: string): ExportJob {
    const publicState: ExportJobState = { jobId, status: 'running', percent: 0, phase: 'queued', detail: '' };
    const job = { controller: new AbortController(), publicState };
    this.recordJobs.set(jobId, job);
    return job;
  }

  complete(job: ExportJob, film: { filename: string; outputFile: string }): void {
    this.end(job, { status: 'complete', percent: 100, ...film });
  }

  fail(job: ExportJob, error: unknown): void {
    const status = isCancel(error) ? 'cancelled' : 'failed';
    this.end(job, { status, phase: status, error: toldOf(error) });
  }

  private end(job: ExportJob, news: Partial<ExportJobState>): void {
    Object.assign(job.publicState, news);
    const { jobId } = job.publicState;
    const forget = () => this.getRecordJob(jobId) === job && this.recordJobs.delete(jobId);
    setTimeout(forget, KEPT_MS).unref();
  }
}

export const isCancel = (error: unknown): boolean => error instanceof Error && error.name === 'AbortError';

/** What has ended stays as it ended. */
export function cancelJob({ controller, publicState }: ExportJob): void {
  if (ENDED.includes(publicState.status)) return;
  controller.abort();
  Object.assign(publicState, { status: 'cancelling', phase: 'cancelling' });
}
