import assert from 'node:assert/strict';
import { test } from 'node:test';
import { cancelled } from './cancelled.ts';
import { cancelJob, ExportJobs } from './ExportJobs.ts';

test('an export that has ended stays as it ended, for ten minutes', (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const jobs = new ExportJobs();
  const [done, unwanted, broken] = [jobs.begin('1'), jobs.begin('2'), jobs.begin('3')];
  const seen = (id: unknown) => jobs.getRecordJob(id)?.publicState.status;

  cancelJob(unwanted);
  assert.equal(seen(2), 'cancelling');
  jobs.fail(unwanted, cancelled());
  jobs.fail(broken, new Error('No space left on device'));
  jobs.complete(done, { filename: 'torva.mov', outputFile: '/exports/torva.mov' });
  for (const job of [done, unwanted, broken]) cancelJob(job);
  assert.deepEqual([1, 2, 3].map(seen), ['complete', 'cancelled', 'failed']);

  t.mock.timers.tick(5 * 60_000);
  jobs.begin('1');
  t.mock.timers.tick(5 * 60_000);
  assert.deepEqual([1, 2, 3].map(seen), ['running', undefined, undefined]);
});
