/*
 * Checks what is reported when the official schema can't be had, and when a manifest breaks it
 * thousands of times. The first test puts in a fetch that fails and counts its calls.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { graphicManifest } from '../../../tests/support/graphicFiles.ts';
import { OfficialSchema } from './OfficialSchema.ts';

const issuesIn = (changes: Record<string, unknown>) =>
  new OfficialSchema().issuesOf(JSON.parse(graphicManifest(changes)));

test('the official schema is best effort', async () => {
  let requests = 0;
  const unreachable = new OfficialSchema({
    fetchImpl: async () => {
      requests += 1;
      throw new Error('no route');
    },
  });
  const manifest = JSON.parse(graphicManifest());
  const relaxed = await unreachable.issuesOf(manifest);
  const [required] = await unreachable.issuesOf(manifest, { requireOfficialSchema: true });
  // Two requests, because a failed compilation isn't kept and the second call tries again.
  assert.deepEqual([required?.level, requests], ['error', 2]);
  assert.deepEqual(relaxed, [
    {
      level: 'warning',
      code: 'schema.unavailable',
      path: '/$schema',
      message: 'Official OGRAPH schema validation was unavailable: no route',
    },
  ]);
  // A manifest that names another schema is left alone before anything is fetched, so the count
  // stays at 2.
  await unreachable.issuesOf({ ...manifest, $schema: 'https://elsewhere.test/schema.json' });
  assert.equal(requests, 2);
});

test('of twenty thousand faults the first one is told', async () => {
  // The entries of allOf must be schemas, and 0 is none, so each one is a fault.
  const issues = await issuesIn({ schema: { type: 'object', allOf: Array(19_900).fill(0) } });
  assert.deepEqual(
    issues.map(({ code, path }) => `${code} ${path}`),
    ['schema.type /schema/allOf/0'],
  );
});
