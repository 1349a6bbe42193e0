/*
 * Checks the order, limits and independence of queued sends in SerializedSendBuffer. Most tests
 * hold output `a` with a send that ends only on demand, so that later sends pile up behind it and
 * their order or refusal can be seen.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setImmediate as turn } from 'node:timers/promises';
import { type SendKind, SerializedSendBuffer } from './send-buffer.ts';

/** A buffer whose output `a` is busy with one send until `free` is called. */
function busyBuffer() {
  const sends = new SerializedSendBuffer({ prebufferMs: 0 });
  const order: string[] = [];
  let free = () => {};
  const add = (name: string, kind: SendKind) => sends.enqueue('a', kind, async () => order.push(name));
  void sends.enqueue('a', 'video', () => new Promise<void>((resolve) => (free = resolve)));
  // `free` is looked up when called, because the blocking send replaces the empty function only
  // once it runs.
  return { sends, order, add, free: () => free() };
}

test('sound goes ahead of the picture, requests ahead of both, each kind in its order', async () => {
  const { sends, order, add, free } = busyBuffer();
  for (const name of ['picture 1', 'picture 2']) void add(name, 'video');
  for (const name of ['sound 1', 'sound 2']) void add(name, 'audio');
  void add('request', 'control');
  // Gives the buffer a chance to start another send too early.
  await turn();
  assert.deepEqual(order, [], 'one send at a time');
  free();
  await sends.drain();
  assert.deepEqual(order, ['request', 'sound 1', 'sound 2', 'picture 1', 'picture 2']);
  // The peak of 6 is the five waiting sends and the busy one.
  assert.deepEqual([sends.depth('a'), sends.peakDepth('a')], [0, 6]);
});

test('a full queue gives up the oldest waiting picture, but refuses new sound and new requests', async () => {
  const { sends, order, add, free } = busyBuffer();
  const pictures = [1, 2, 3, 4, 5].map((number) => add(`picture ${number}`, 'video'));
  // The busy send counts in the depth but cannot be given up. It and four pictures make 5; the
  // fifth picture pushes out the first, leaving 4 before it is added itself.
  assert.deepEqual(await pictures[0], { dropped: true, stale: true, depth: 4, peakDepth: 5 });
  const sounds = Array.from({ length: 33 }, (_, number) => add(`sound ${number}`, 'audio'));
  // 5 and 32 sounds make 37, and the 33rd is refused without changing that.
  assert.deepEqual(await sounds[32], { dropped: true, depth: 37, peakDepth: 37 });
  free();
  await sends.drain();
  assert.equal(order.length, 32 + 4);
  assert.equal(order.at(-1), 'picture 5');
});

test('a failed send reaches its caller alone, and outputs run independently', async () => {
  const { sends, add, free } = busyBuffer();
  await assert.rejects(
    sends.enqueue('b', 'video', async () => {
      throw new Error('native');
    }),
    /native/,
  );
  assert.equal(await sends.enqueue('b', 'video', async () => 'next'), 'next');
  const waiting = add('never', 'audio');
  sends.clear();
  // Clearing resolves what waits instead of rejecting it, so callers need no error handling for
  // it.
  assert.deepEqual(await waiting, { dropped: true, cleared: true });
  free();
});

test('the first sends of an output wait for the prebuffer once', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const sends = new SerializedSendBuffer({ prebufferMs: 40 });
  const sent: string[] = [];
  const send = (name: string) => sends.enqueue('a', 'audio', async () => sent.push(name));
  const first = [send('one'), send('two')];
  t.mock.timers.tick(39);
  await turn();
  assert.deepEqual(sent, []);
  t.mock.timers.tick(1);
  await Promise.all(first);
  // No timer is advanced for this one, so a second prebuffer would leave it waiting for ever.
  await send('three');
  assert.deepEqual(sent, ['one', 'two', 'three']);
});
