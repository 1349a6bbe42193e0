/*
 * Checks the rules of plan.ts: how long a plan may be, what is read from stored data, and where
 * new things go.
 */
import assert from 'node:assert/strict';
import { it } from 'node:test';
import { KINDS, lengthOf, mayBecome, newThing, planFrom, type Thing } from './plan.ts';

const thing = (id: number, name = ''): Thing => ({ id, kind: 'desk', name, x: 0, z: 0, turn: 0 });

it('a plan grows up to what a booking keeps, and one that is too long gets shorter only', () => {
  // The length with an empty name; each x then adds exactly one character, so long(n) is n
  // characters long.
  const around = lengthOf({ things: [thing(1)] });
  const long = (length: number) => ({ things: [thing(1, 'x'.repeat(length - around))] });
  assert.equal(lengthOf(long(150_000)), 150_000);
  assert.ok(mayBecome(long(100), long(150_000)));
  assert.ok(!mayBecome(long(100), long(150_001)));
  assert.ok(!mayBecome(long(160_000), long(160_000)));
  assert.ok(mayBecome(long(160_000), long(159_999)));
});

it('reads what others stored, and leaves out what is no thing', () => {
  const nonsense = [
    null,
    7,
    {},
    { ...thing(2), x: 'left' },
    { ...thing(3), kind: 'boat' },
    { ...thing(4), kind: 'model' },
  ];
  // The model is left out for want of an address, the last entry because id 1 is taken.
  assert.deepEqual(planFrom({ things: [thing(1), ...nonsense, thing(1, 'again')] }), { things: [thing(1)] });
  for (const stored of [null, undefined, 'text', [], { things: {} }])
    assert.deepEqual(planFrom(stored), { things: [] });
});

it('puts new things where there is room', () => {
  const things: Thing[] = [];
  for (const kind of KINDS) for (let more = 0; more < 8; more++) things.push(newThing(kind, things, { name: '' }));
  // The kind belongs to the place, as newThing only keeps apart things of one kind.
  const places = things.map(({ kind, x, z }) => `${kind} ${x} ${z}`);
  assert.equal(new Set(places).size, things.length);
  assert.ok(things.every(({ x, z }) => Math.abs(x) <= 6 && Math.abs(z) <= 6));
});
