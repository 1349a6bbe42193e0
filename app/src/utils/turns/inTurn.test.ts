import assert from 'node:assert/strict';
import { test } from 'node:test';
import { inTurn } from './inTurn.ts';

test('a stranger waits for his own thousands, and nobody else does', async () => {
  const done: string[] = [];
  const ask = (caller: string, name: string) =>
    new Promise<void>((answered) =>
      inTurn(caller, () => {
        done.push(name);
        answered();
      }),
    );
  const answers = ['first', 'second', 'third'].map((name) => ask('crowd', name));
  await Promise.all([...answers, ask('visitor', 'a page')]);
  assert.deepEqual(done, ['first', 'a page', 'second', 'third']);
});
