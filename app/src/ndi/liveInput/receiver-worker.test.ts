/*
 * Runs the real worker as a child process against a fake binding, and checks what it reports and
 * how it exits. receive starts a process whose source name tells the fake what to send; the tests
 * then post commands as the engine would and wait for matching reports. said keeps the reports so
 * far, so their order and number can be checked afterwards.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { afterEach, test } from 'node:test';
import { fileURLToPath } from 'node:url';
import sharp from 'sharp';
import { LAST_KEY, REFUSED_KEY } from '../../../../tests/support/fakeBinding.ts';
import { type HelperTalk, type Said, talkTo } from '../../../../tests/support/helperTalk.ts';
import type { NdiKvmInput, NdiLiveInputFrame, ReceiverCommand } from './receiverMessages.ts';

const modulePath = fileURLToPath(new URL('../../../../tests/support/fakeBinding.ts', import.meta.url));

let receiver: HelperTalk<ReceiverCommand>;
// Two of the tests leave the process running; without this it would outlive them.
afterEach(() => receiver.child.kill());

/** The real receiver process on a source that gives what its name says. */
function receive(name: string): void {
  receiver = talkTo(new URL('./receiver-worker.ts', import.meta.url));
  const config = {
    modulePath,
    source: { name },
    colorFormat: 'rgba',
    bandwidth: 'lowest',
    allowVideoFields: false,
    maxFrameRate: 30,
    receiverName: 'Test',
    manualAcknowledge: true,
    bufferMode: 'low' as const,
    adaptiveBuffering: true,
  };
  receiver.post({ type: 'start', config });
}

const errorOf = ({ error }: Said) => (error as { code: string; message: string }).code;

test('one picture is on its way at a time, and the next waits for its own acknowledgement', async () => {
  receive('video');
  const pictures = () => receiver.said.filter(({ type }) => type === 'video');
  const first = (await receiver.heard(({ type }) => type === 'video')).frame as NdiLiveInputFrame;
  assert.deepEqual([first.timecode, first.lineStrideBytes], ['17999999999999999', 8]);
  const { width, height } = await sharp(first.data).metadata();
  assert.deepEqual([width, height], [2, 2], 'without the ends of its rows');

  // Statistics come from the worker every half second. More than 10 received pictures show that
  // the source went on while only one was let through.
  const statistics = ({ type, receivedFrames }: Said) => type === 'statistics' && Number(receivedFrames) > 10;
  // A number that isn't the one on its way must not free it.
  receiver.post({ type: 'ack-video', sequence: first.sequence - 1 });
  await receiver.heard(statistics);
  assert.equal(pictures().length, 1);
  receiver.post({ type: 'ack-video', sequence: first.sequence });
  await receiver.heard(({ type, frame }) => type === 'video' && frame !== first);
  // This frees the way without any acknowledgement, so a third picture has to come.
  receiver.post({ type: 'reset-video-flow' });
  while (pictures().length < 3) await once(receiver.child, 'message');
});

test('a source that is silent or sends something else is waited for, a lost one ends the process', async () => {
  receive('nothing text video video lost');
  // The words before 'lost' leave the loop running; 'lost' is thrown out of it and becomes the
  // fatal report and exit code 1.
  const failure = await receiver.heard(({ type }) => type === 'fatal');
  assert.equal(errorOf(failure), 'NDI_RECEIVER_FAILED');
  const notices = receiver.said.flatMap(({ status }) => (status ? [(status as { state: string }).state] : []));
  // The KVM is refreshed before the other data is told, hence this order.
  assert.deepEqual(notices, ['waiting', 'kvm-capability-changed', 'non-video']);
  assert.deepEqual(await once(receiver.child, 'exit'), [1, null]);
});

test('keys and buttons go to the source once each, and none stays pressed', async () => {
  receive('video');
  const ready = await receiver.heard(({ type }) => type === 'ready');
  assert.ok(ready.kvmApiAvailable && ready.kvmSupported);
  const press = (input: NdiKvmInput) => receiver.post({ type: 'kvm-input', input });
  const key = (keysym: number, pressed: boolean) => press({ type: 'key', keysym, pressed });
  const events = () => receiver.said.flatMap(({ event }) => (event ? [event] : []));

  key(65, true);
  // The repeated press and the release of 66, which was never pressed, don't reach the source.
  key(65, true);
  key(66, false);
  press({ type: 'pointer', x: 0.5, y: 1 });
  // After the refused press 65 is let go as well, since it was still held.
  key(REFUSED_KEY, true);
  assert.equal(errorOf(await receiver.heard(({ type }) => type === 'kvm-error')), 'NDI_KVM_INPUT_FAILED');
  assert.deepEqual(events().splice(0), ['key 65 true', 'pointer 0.5 1', `key ${REFUSED_KEY} true`, 'key 65 false']);

  press({ type: 'button', button: 1, pressed: true });
  // The button is still down: stop has to release it before 'stopped', the last report.
  receiver.post({ type: 'stop' });
  assert.deepEqual(await once(receiver.child, 'exit'), [0, null]);
  assert.deepEqual(events().slice(-2), ['button 1 true', 'button 1 false']);
  assert.equal(receiver.said.at(-1)?.type, 'stopped');
});

test('what was held when the source ceased to be controlled is told', async () => {
  receive('video');
  await receiver.heard(({ type }) => type === 'ready');
  // The source gives up control with this key, so its release can no longer be sent and the worker
  // has to say so.
  receiver.post({ type: 'kvm-input', input: { type: 'key', keysym: LAST_KEY, pressed: true } });
  const lost = await receiver.heard(({ type }) => type === 'kvm-error');
  assert.match((lost.error as { message: string }).message, /support was lost before held inputs/);
  receiver.post({ type: 'kvm-input', input: { type: 'wheel', axis: 0, delta: 1 } });
  const refused = await receiver.heard((said) => said.type === 'kvm-error' && said !== lost);
  assert.match((refused.error as { message: string }).message, /does not support KVM/);
});
