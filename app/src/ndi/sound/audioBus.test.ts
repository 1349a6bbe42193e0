/*
 * Checks what an output plays, block by block, with levels chosen so that a single sample tells
 * which sound, gain and fade went into it. Most tests push mono packets into an output's
 * microphones and pull stereo blocks from its mixer by hand. No loop runs there, so a test that
 * needs time to pass moves the timeline or the due time itself. The ten-minute test takes blocks
 * straight from one microphone, and the last one runs the real loop with a made-up source.
 */
import assert from 'node:assert/strict';
import { mock, test } from 'node:test';
import { engineCore } from '../../../../tests/support/engineCore.ts';
import { clockNow } from '../clock.ts';
import type { NdiMediaAudioSource } from '../media.ts';
import { commandTestPattern } from '../testPattern.ts';
import { BLOCK_BYTES, BLOCK_SAMPLES, bytesOf, samplesOf } from './audioBlocks.ts';
import { runAudioLoop, setOutputAudioControls } from './audioBus.ts';

// The clocks stand still: else a busy computer lets time pass between one line and the next.
for (const clock of [Date, performance]) {
  // Read once, before the mock replaces it, so every later call gives this same value. A start
  // named as `Date.now() + 300` therefore lies exactly 300 ms ahead, however long the test runs.
  const now = clock.now();
  mock.method(clock, 'now', () => now);
}

const half = 24_000;
/**
 * Half a second of one constant level, unless told otherwise. `change` is spread last, so it can
 * falsify any field.
 */
const packet = (level: number, frames = half, change = {}) => ({
  sampleRate: 48_000,
  channels: 1,
  data: bytesOf(new Float32Array(frames).fill(level)),
  ...change,
});

function renderWithMicrophone() {
  const { core } = engineCore();
  const output = core.outputs.render1;
  // Microphones are taken for `timeline.nextBlockAt`, which the audio loop would otherwise set.
  // `nextBlock` doesn't move it on.
  output.timeline.expectBlock(clockNow());
  const { sound } = output;
  const { microphones } = sound;
  microphones.configure({ muted: false });
  const block = () => samplesOf(sound.nextBlock(core.buffer.bufferMs));
  const push = (...packets: object[]) => packets.map((each) => microphones.hear(each));
  return { core, output, microphones, block, push };
}

test('a microphone is heard once 400 ms are there, on both channels, at the master’s level', () => {
  const { core, output, block, push } = renderWithMicrophone();
  // One frame short of two blocks (2 × 9600 = 19,200): the single frame pushed next makes the
  // difference.
  push(packet(0.5, 19_199));
  assert.equal(block()[0], 0);
  push(packet(0.5, 1));
  assert.deepEqual([...block().subarray(-2)], [0.5, 0.5]);
  push(packet(0.8));
  setOutputAudioControls(core, { outputId: 'render1', gain: 2 });
  // The gain glides from 1 to 2 over this whole block. Only the next one is at 2 throughout, where
  // 0.8 × 2 = 1.6 is cut to 1.
  block();
  push(packet(0.8));
  assert.equal(block().at(-1), 1, 'never beyond full scale');
  assert.equal(output.sound.peak, 1);
  setOutputAudioControls(core, { outputId: 'render1', muted: true });
  assert.equal(block().at(-1), 0);
  assert.throws(() => setOutputAudioControls(core, { outputId: 'prompter' }), { code: 'NDI_AUDIO_OUTPUT_INVALID' });
});

test('a microphone that runs dry fades to silence and comes back without a click', () => {
  const { block, push, microphones } = renderWithMicrophone();
  push(packet(1, 2 * BLOCK_SAMPLES));
  block();
  block();
  const ramp = block();
  // Samples are interleaved, so index 240 is frame 120 and index 480 is frame 240, the end of the
  // 5 ms. Halfway down, 119/240 of the level is left, just under 0.5.
  assert.ok(ramp[0]! > 0.99 && ramp[240]! < 0.51 && ramp[480] === 0, 'down in 5 ms');
  assert.equal(block()[0], 0);
  push(packet(1));
  const back = block();
  assert.ok(back[0]! < 0.01 && back[480] === 1, 'up in 5 ms');
  assert.equal(microphones.status().underflows, 2);
});

test('a microphone whose page was loaded again goes on without the rest of what it said before', () => {
  const { output, block, microphones } = renderWithMicrophone();
  let due = clockNow();
  const say = (level: number, blocks: number) => microphones.hear(packet(level, blocks * BLOCK_SAMPLES), due);
  const heard = (blocks: number) =>
    Array.from({ length: blocks }, () => {
      const sound = block();
      due += 200;
      output.timeline.expectBlock(due);
      return sound;
    }).at(-1)!;
  say(0.5, 2);
  heard(1);
  say(0.5, 0.5);
  assert.equal(heard(1).at(-1), 0.5);
  // Two and a half blocks were said and two were heard. The half that is left would, with the
  // block and a half said next, make up the two blocks a start needs: silence there shows that the
  // old rest no longer counts.
  heard(4);
  say(-0.5, 1.5);
  assert.ok(heard(1).every((sample) => sample === 0));
  say(-0.5, 1.5);
  const back = heard(1);
  assert.ok(back.every((sample) => sample <= 0));
  assert.equal(back.at(-1), -0.5);
});

test('sound that can’t be what it says is refused, and a full buffer keeps the newest', () => {
  const { push, microphones } = renderWithMicrophone();
  const refused = [
    { inputId: 'other' },
    { sampleRate: 44_100 },
    { channels: 3 },
    { data: Buffer.alloc(5) },
    { data: 'text' },
    { data: Buffer.alloc((half + 1) * 4) },
  ];
  assert.ok(push(...refused.map((change) => packet(0, 10, change))).every((accepted) => !accepted));
  // Twelve halves make 6 s, and 5 s fit. The eleventh packet is 24,000 frames too many, which
  // rounds up to 3 lost blocks; the twelfth is then 19,200 too many, which is 2 more. That leaves
  // exactly 5000 ms and 5 blocks dropped.
  const seconds = Array.from({ length: 12 }, (_, index) => packet(index / 12));
  assert.ok(push(...seconds).every(Boolean));
  const { bufferMs, droppedBlocks, receivedBlocks } = microphones.status();
  assert.deepEqual([bufferMs, droppedBlocks, receivedBlocks], [5000, 5, 12]);
  push(packet(Number.NaN, 10), packet(1.5, 10));
  assert.equal(microphones.status().peak, 1.5);
  assert.equal(microphones.control({ inputId: 'other', gain: 1 }), null);
});

test('two sources share the room, each at 1/√2, also while one of them has nothing to say', () => {
  const { block, push, microphones } = renderWithMicrophone();
  const second = { inputId: 'second' };
  microphones.configure({ ...second, muted: false });
  push(packet(0.5), packet(0.5, half, second));
  assert.ok(Math.abs(block().at(-1)! - Math.SQRT1_2) < 1e-6);
  // Only the first microphone gets more. The second had two and a half blocks and runs dry, yet it
  // still counts as a source while its level is above 0, so the first stays at 0.5 × 1/√2.
  for (let blocks = 0; blocks < 5; blocks += 1) {
    push(packet(0.5, BLOCK_SAMPLES));
    block();
  }
  assert.ok(Math.abs(block().at(-1)! - Math.SQRT1_2 / 2) < 1e-6);
});

test('no level, mute or source that comes or goes makes a click', () => {
  const { core, block, push, microphones } = renderWithMicrophone();
  const second = { inputId: 'second' };
  const changes = [
    () => {},
    () => microphones.control({ gain: 0.4 }),
    () => microphones.configure({ ...second, muted: false }),
    () => {},
    () => setOutputAudioControls(core, { outputId: 'render1', gain: 0.2 }),
    () => microphones.control({ ...second, muted: true }),
    () => setOutputAudioControls(core, { outputId: 'render1', gain: 1 }),
    () => microphones.control({ ...second, muted: false }),
    () => microphones.stop('second'),
    () => setOutputAudioControls(core, { outputId: 'render1', muted: true }),
    () => setOutputAudioControls(core, { outputId: 'render1', muted: false }),
    () => microphones.stop('default'),
  ];
  push(packet(0.6), packet(0.6));
  let last = 0;
  for (const [index, change] of changes.entries()) {
    change();
    // Packets for the second microphone are refused while it isn't configured; that is expected,
    // so the answer isn't looked at.
    push(packet(0.6, BLOCK_SAMPLES), packet(0.6, half, second));
    const heard = block();
    let steepest = 0;
    for (let at = 0; at < heard.length; at += 2) {
      steepest = Math.max(steepest, Math.abs(heard[at]! - last));
      last = heard[at]!;
    }
    // A fade from 0.6 to nothing in 240 frames falls by 0.0025 a frame, just under this limit of
    // 0.003. `last` is kept from block to block, so the seams are measured too.
    assert.ok(steepest < 0.6 / 200, `change ${index} jumps by ${steepest}`);
  }
  assert.equal(last, 0);
});

test('the test pattern is one pip a second from its start, whatever the master says, then the programme returns', () => {
  const { core, output, block, push } = renderWithMicrophone();
  push(packet(0.5));
  block();
  commandTestPattern(core.outputs, { outputId: 1, enabled: true });
  const [before, ...silence] = [block(), block()].map((values) => [...values.subarray(0, 481)]);
  assert.ok(before![0]! > 0.49 && before![480] === 0 && silence[0]![0] === 0, 'the programme goes within 5 ms');
  setOutputAudioControls(core, { outputId: 'render1', muted: true });
  output.timeline.expectBlock(clockNow());
  commandTestPattern(core.outputs, { outputId: 1, enabled: true, startAtMs: Date.now() + 300 });
  const sound = new Float32Array(8 * BLOCK_SAMPLES);
  for (let count = 0; count < 8; count += 1) {
    const values = block();
    for (let frame = 0; frame < BLOCK_SAMPLES; frame += 1) sound[count * BLOCK_SAMPLES + frame] = values[frame * 2]!;
    // The tone is worked out from how far the timeline's sound is past the start. Without this
    // step, every block would repeat the same 200 ms.
    output.timeline.moveSound(BLOCK_SAMPLES);
  }
  const first = sound.findIndex((value) => value !== 0);
  assert.ok(Math.abs(first - 14_400) < 480, `the first pip began after ${first} samples`);
  assert.equal(
    sound.subarray(first + 3840, first + 47_000).findIndex((value) => value !== 0),
    -1,
    'silence between the pips',
  );
  // The next pip is due 48,000 frames after the first, at about 62,400 of the 76,800 that were
  // recorded.
  assert.ok(sound.subarray(first + 47_000).some((value) => value > 0.2));

  commandTestPattern(core.outputs, { renderTarget: 'render1', action: 'stop' });
  assert.equal(block().length * 4, BLOCK_BYTES);
  assert.equal(output.sound.test, null);
});

// Its clock is 0.1 % off, its page hangs for 2 s, and a test picture takes its place for 8 s.
test('a microphone is as late after ten minutes as after one, whatever came between', () => {
  // Uncorrected, 0.1 % would add up to 600 ms over this span. A pace of 1.001 is reached at 240 +
  // 720 = 960 frames of lateness, so it should settle about 20 ms off, within the 50 allowed.
  const [span, block, packetFrames] = [600_000, 200, 2400];
  const hung = { from: 240_000, to: 242_000 };
  for (const packetMs of [49.95, 50.05]) {
    const { microphones } = renderWithMicrophone();
    const [input] = microphones.all;
    const latenessAt = (due: number) => {
      const heard = input!.take(100, due);
      // The sample times the span is the moment it was spoken, in ms. Nothing is returned while
      // the microphone is silent.
      return heard ? due - samplesOf(heard)[0]! * span : 0;
    };
    const late: Record<number, number> = {};
    let spoken = 0;
    for (let due = 0; due < span; due += block) {
      while (spoken + packetMs <= due && (due < hung.from || due >= hung.to)) {
        // each sample tells when it was spoken, as its part of the whole time
        const sound = new Float32Array(packetFrames);
        for (let frame = 0; frame < packetFrames; frame += 1) {
          sound[frame] = (spoken + (frame / packetFrames) * packetMs) / span;
        }
        spoken += packetMs;
        // What was spoken while the page hung arrives all at once when it wakes.
        const came = spoken > hung.from && spoken < hung.to ? hung.to : spoken;
        microphones.hear(packet(0, 0, { data: bytesOf(sound) }), came);
      }
      const isTestPicture = due >= 400_000 && due < 408_000;
      // Under a test tone `nextBlock` returns before it mixes, so microphones aren't taken while
      // packets keep coming: 8 s of them overfill the 5 s buffer.
      if (!isTestPicture) late[due] = latenessAt(due);
    }
    assert.ok(Math.abs(late[60_000]! - 400) < 50, `${late[60_000]} ms late`);
    // Before the hang, one second after it, well after it, just after the test picture, and at the
    // very end.
    for (const due of [180_000, 243_000, 300_000, 408_200, 599_800]) {
      const change = late[due]! - late[60_000]!;
      assert.ok(Math.abs(change) < 50, `${change} ms later after ${due / 1000} s, beside ${packetMs} ms`);
    }
  }
});

test('a computer that was held up lets in what was decoded meanwhile, and leaves no hole', async (t) => {
  const { core } = engineCore();
  const output = core.outputs.render1;
  output.active = true;
  // The loop only polls until there is a picture; an empty one will do.
  output.picture.replace(Buffer.alloc(0));
  let decoded = 2;
  const decode = () => {
    // Adds one block per turn of the event loop and never holds more than two, so a loop that
    // doesn't yield takes the count below zero. It ends with the output, or it would keep the
    // process alive.
    decoded = Math.min(2, decoded + 1);
    if (output.active) setImmediate(decode);
  };
  decode();
  const left: number[] = [];
  const take = () => {
    decoded -= 1;
    left.push(decoded);
    return Buffer.alloc(BLOCK_BYTES);
  };
  // Without a `presence`, its blocks are taken but stay out of the mix: only the number of takes
  // matters here.
  const track = { id: 'track', bufferReady: true, playbackReady: true, hasBegun: true, startSample: 0n, take };
  output.sound.add(track as unknown as NdiMediaAudioSource);
  const later = performance.now() + 2000;
  await runAudioLoop(core, output, () => {
    // After the first block the clock jumps by 2 s. The next is then 1800 ms overdue, which makes
    // ten due at once, eleven with the first.
    t.mock.method(performance, 'now', () => later);
    output.active = left.length < 11;
    return true;
  });
  assert.ok(Math.min(...left) >= 0, `${left}`);
});
