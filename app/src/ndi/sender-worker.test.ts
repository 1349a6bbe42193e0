/*
 * Runs the sender process as a real child and checks what it reports: exact frames and error
 * codes, a silent stop, and failed starts. startSender posts the start command and keeps the child
 * in a shared variable, so that the hook after each test can kill it. The tests then post
 * commands, wait with heard for a matching message, and look through said for what came.
 */
import assert from 'node:assert/strict';
import type { ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { afterEach, test } from 'node:test';
import { fileURLToPath } from 'node:url';
import { FAILING_BLUE, LASTING_BLUE } from '../../../tests/support/fakeBinding.ts';
import { talkTo } from '../../../tests/support/helperTalk.ts';
import type { SenderCommand } from './sender/senderMessages.ts';

const fakeBinding = fileURLToPath(new URL('../../../tests/support/fakeBinding.ts', import.meta.url));
let child: ChildProcess;
afterEach(() => child.kill());

/** The real sender process on a fake binding. */
async function startSender(modulePath = fakeBinding, env = {}) {
  const sender = talkTo<SenderCommand>(new URL('./sender-worker.ts', import.meta.url), env);
  child = sender.child;
  sender.post({ type: 'start', config: { modulePath, outputs: { render1: { sourceName: 'One' } } } });
  return sender;
}

/**
 * Two by two pixels at four bytes each give a stride of 8 and 16 bytes of data. As a plain number
 * the timecode would round to 18000000000000000, so it travels as a string.
 */
const picture = (id: number, blue = 0, change = {}): SenderCommand => ({
  type: 'video',
  outputId: 'render1',
  id,
  frame: {
    xres: 2,
    yres: 2,
    frameRateN: 25,
    frameRateD: 1,
    fourCC: 0,
    pictureAspectRatio: 1,
    frameFormatType: 1,
    lineStrideBytes: 8,
    timecode: '17999999999999999',
    data: Buffer.alloc(16, blue),
    ...change,
  },
});

test('frames reach native code exactly, and every end is reported with its kind', async () => {
  const { post, heard, said } = await startSender();
  const ready = await heard(({ type }) => type === 'ready');
  assert.equal(ready.ndiVersion, 'fake 1.0');
  assert.deepEqual(ready.outputs, {
    render1: { sourceName: 'One', advertisedName: 'COMPUTER (One)', nativeUnpremultiply: false },
  });

  post(picture(1));
  const native = await heard(({ kind }) => kind === 'video');
  assert.equal(native.timecode, '17999999999999999', 'beyond 2^53 and still exact');
  assert.equal(native.unpremultiplyAlpha, true);

  // A stride of 7 can't hold a row of 8 bytes. Of the next three, one fails through its
  // FAILING_BLUE, one names an output without a sender and gets the fallback code, and one carries
  // text for pixels.
  post(picture(2, 0, { lineStrideBytes: 7 }));
  post(picture(3, FAILING_BLUE));
  post({ ...picture(4), outputId: 'render2' } as SenderCommand);
  post(picture(5, 0, { data: 'text' }));
  // Matched by id, as the picture for render2 fails without queueing and may be reported before
  // the others.
  const errors = await Promise.all([2, 3, 4, 5].map((id) => heard((m) => m.type === 'output-error' && m.id === id)));
  assert.deepEqual(
    errors.map(({ kind, error }) => [kind, (error as { code: string }).code]),
    [
      ['video', 'NDI_VIDEO_BUFFER_TOO_SMALL'],
      ['video', 'ADAPTER_GONE'],
      ['video', 'NDI_VIDEO_SEND_FAILED'],
      ['video', 'NDI_VIDEO_BUFFER_INVALID'],
    ],
  );
  post(picture(6));
  await heard(({ type, id }) => type === 'video-sent' && id === 6);

  post({ type: 'connections', outputId: 'render1' });
  assert.equal((await heard(({ type }) => type === 'connections')).count, 2);
  post({ type: 'sourcename', outputId: 'nobody', id: 9 });
  assert.equal((await heard(({ type }) => type === 'sourcename')).name, null);
  assert.equal(said.filter(({ type }) => type === 'ready').length, 1);
});

test('stop lets running sends end in silence', async () => {
  const { post, heard, said } = await startSender();
  await heard(({ type }) => type === 'ready');
  // Four pictures may wait, so seven at once push some out. The first drop shows that the queue
  // has filled up before stop is posted.
  for (const id of [1, 2, 3, 4, 5, 6, 7]) post(picture(id, LASTING_BLUE));
  await heard(({ type }) => type === 'video-dropped');
  post({ type: 'stop' });
  const [code] = await once(child, 'exit');
  assert.equal(code, 0);
  assert.equal(said.at(-1)?.type, 'stopped');
  assert.ok(said.filter(({ kind }) => kind === 'video').length >= 4, 'what waited was still sent');
  assert.ok(!said.some(({ type }) => type === 'video-sent'));
});

test('a start that fails says why and ends the process', async () => {
  const cases: [string, object, string][] = [
    ['a-binding-nobody-has', {}, 'NDI_MODULE_UNAVAILABLE'],
    [fakeBinding, { FAKE_NDI: 'broken' }, 'NDI_INITIALIZE_FAILED'],
  ];
  for (const [modulePath, env, code] of cases) {
    const { heard } = await startSender(modulePath, env);
    // Listened for before the fatal report is awaited, or an exit that follows it closely could be
    // missed.
    const exit = once(child, 'exit');
    assert.equal(((await heard(({ type }) => type === 'fatal')).error as { code: string }).code, code);
    assert.deepEqual(await exit, [1, null]);
  }
});
