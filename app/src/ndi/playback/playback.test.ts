/*
 * Plays clips through handleNdiVideoCommand on an output built by soundingOutput, with a synthetic
 * page in place of a window, and checks what is heard, shown and reported. The tests share one
 * sound server, while each calls output() for its own core, page and lists. Nothing takes sound by
 * itself here: block() takes it and moves the picture's timeline along, and until() repeats that
 * until a condition holds. The page answers start scripts and notes which clips were shown, given
 * up or in trouble, so assertions read those lists beside the items and sound sources.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer } from 'node:http';
import { after, test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { SyntheticPage } from '../../../../tests/support/paintedPages.ts';
import { serveSound, soundingOutput } from '../../../../tests/support/soundingOutput.ts';
import type { RenderTarget } from '../../../shared/protocol.ts';
import { clockNow } from '../clock.ts';
import { readPageLine } from '../pictures/pageDiagnostics.ts';
import { handleNdiVideoCommand } from './commands.ts';
import type { MediaSound } from './MediaSound.ts';
import { checkAudioSources } from './sounds.ts';
import { handleVideoSyncSample } from './syncSamples.ts';

/**
 * The tone has to outlast the tests. until() takes a 200 ms block about every 10 ms, so three
 * seconds of waiting can use up to 60 s of sound.
 */
const { server, decoders } = await serveSound(() => 'sine=duration=300:sample_rate=48000');

/** One output whose page shows every clip it is asked for. */
function output(media = server) {
  const { core, diagnostics, render1, hear } = soundingOutput(media);
  const page = new SyntheticPage({ width: 64, height: 36, fps: 25 });
  const shown: string[] = [];
  /** Their page tells operators that they failed. */
  const givenUp: string[] = [];
  const troubles: string[] = [];
  page.run = async (script) => {
    // Only a script that begins with the removal counts. A fade names RemoveNdiVideo too, but
    // after FadeOutNdiVideoAudio, so clips that fade out are not listed as given up.
    if (script.startsWith('globalThis.__torvaRemove')) givenUp.push(/"(.+?)"/.exec(script)![1]!);
    if (script.includes('TellTrouble')) troubles.push(/"(.+?)"/.exec(script)![1]!);
    // The start call stands second in its script, after the one for local audio, so it is searched
    // for anywhere. Without a match, id stays undefined and the page answers false.
    const [, id] = /StartNdiVideo\?\.\("(.+?)"\)/.exec(script) ?? [];
    if (id) shown.push(id);
    // For 'broken' the answer is false on each request, so its attempts run to their deadline
    // instead of failing with an error.
    return id !== undefined && id !== 'broken';
  };
  render1.window = page;
  const command = (itemId: string, more: object = {}, renderTarget: RenderTarget = 1) => {
    const played = { action: 'play', connectionId: 1, path: `${itemId}.mp4`, ...more };
    return handleNdiVideoCommand(core, { renderTarget, itemId, command: played });
  };
  const block = () => {
    const loudest = Math.max(...hear());
    const { timeline } = render1;
    timeline.movePicture(timeline.sound - timeline.picture); // the picture keeps pace, however long a decoder takes
    return loudest;
  };
  // Has no time limit of its own: a condition that never holds keeps the test running. Blocks must
  // go on being taken while it waits, or the timelines would not reach a clip's start.
  const until = async (holds: () => boolean) => {
    while (!holds()) {
      block();
      await pause(10);
    }
  };
  const sound = (id: string) => render1.sound.sources.get(id) as MediaSound | undefined;
  // Names neither an item nor a group, which makes stop() in commands.ts clear the whole output.
  const stopAll = () => handleNdiVideoCommand(core, { command: { action: 'stop' } });
  return { core, render1, diagnostics, shown, givenUp, troubles, command, block, until, sound, stopAll };
}

test('a clip leaves the one before on air until it shows, and one that never shows leaves it there', async () => {
  const { render1, command, until, sound, shown, givenUp, diagnostics } = output();
  const next = { sourceGroupId: 'rundown', replaceGroupOnReady: true };
  command('first', next);
  await until(() => sound('first')?.playbackReady === true);
  // No await stands between this command and the next, so 'waiting' has had no chance to begin.
  // play() finds its playbackReady false and fades it out, while 'first' is ready and stays.
  command('waiting', next);
  command('second', next);
  assert.deepEqual([...render1.items.keys()], ['first', 'second'], 'what never began makes way at once');
  await until(() => sound('second')?.playbackReady === true);
  await until(() => !sound('first'));
  assert.deepEqual([...render1.items.keys()], ['second']);
  assert.deepEqual([shown, givenUp], [['first', 'second'], []]);

  command('broken', next);
  // Takes three attempts of at least 950 ms with two rests of 100 ms between them, so three
  // seconds or more.
  await until(() => !render1.items.has('broken'));
  assert.deepEqual(givenUp, ['broken']);
  // The group is replaced once the new clip shows. 'broken' never did, so 'second' keeps sounding.
  assert.ok(sound('second'));
  // on a busy computer the others may have been late too
  const late = diagnostics.filter(
    ({ code, details }) => code === 'VIDEO_START_TIMEOUT' && details.source === 'broken.mp4',
  );
  assert.deepEqual(
    late.map(({ level }) => level),
    ['warning', 'warning', 'error'],
  );
});

test('an output plays clips as soon as it runs, also while others still start', () => {
  const { core, render1, command } = output();
  Object.assign(core, { started: false, starting: true });
  // 'both' names two outputs, but render2 is not active and gets no item. One active output is
  // enough for the command to count as handled.
  assert.equal(command('early', {}, 'both'), true);
  assert.deepEqual([render1.items.size, core.outputs.render2.items.size], [1, 0]);
  render1.active = false;
  assert.equal(command('late'), false);
});

test('of the outputs that play a clip one is heard on this computer, whichever got it last', async () => {
  const { core, command, until, sound } = output();
  const second = new SyntheticPage({ width: 64, height: 36, fps: 25 });
  Object.assign(core.outputs.render2, { active: true, window: second });
  core.localAudioEnabled = true;
  // Looks at all outputs, so two that were heard at once would give two names and fail the
  // comparison.
  const heard = () => core.allOutputs.filter(({ items }) => items.get('clip')?.isHeardHere).map(({ id }) => id);
  command('clip', {}, 2);
  assert.deepEqual(heard(), ['render2']);
  command('clip', {}, 1);
  await until(() => sound('clip')?.playbackReady === true);
  assert.ok(second.scripts.includes('globalThis.__torvaSetNdiVideoLocalAudio?.("clip", false)'));
  command('clip', {}, 2);
  assert.deepEqual(heard(), ['render1']);
});

test('a page tells what is over, and doesn’t mean what was played again at that moment', (t) => {
  const { core, render1, command } = output();
  const tellEnd = (ago: number) => {
    const told = { kind: 'playback-ended', sourceId: 'slow', ago };
    readPageLine(core, render1, `[Torva Diagnostic] ${JSON.stringify(told)}`);
  };
  // Only setTimeout is mocked and the clocks run on. Hardly any real time passes after the
  // command, so an end 2000 ms ago lies before this playing began, and one 0 ms ago belongs to it.
  t.mock.timers.enable({ apis: ['setTimeout'] });
  command('slow', { mediaType: 'image', playbackDuration: 2 });
  t.mock.timers.tick(5000);
  tellEnd(2000);
  assert.equal(render1.items.size, 1);
  tellEnd(0);
  assert.equal(render1.items.size, 0);
});

test('a clip without sound is shown all the same, and what was stopped fades and is gone', async () => {
  const { render1, command, until, sound, shown, stopAll } = output();
  command('silent');
  await until(() => render1.items.get('silent')?.soundIsOver === true);
  assert.deepEqual([shown, [...render1.items.keys()]], [['silent'], ['silent']]);
  command('loud');
  await until(() => (sound('loud')?.mediaSamplesConsumed ?? 0) > 0);
  stopAll();
  // stopAll forgets the items at once but only begins to fade their sounds. Those stay among the
  // sources until further blocks have been taken, which the next until() does.
  assert.ok(sound('loud'), 'still fading');
  await until(() => render1.sound.sources.size === 0);
  assert.equal(render1.items.size, 0);
});

test('sound and picture of a clip are compared as they go out, not as they are mixed and drawn', async (t) => {
  const { core, render1, command, block, until, sound, diagnostics } = output();
  command('clip');
  await until(() => (sound('clip')?.mediaSamplesConsumed ?? 0) > 0);
  const now = performance.now();
  // With time standing still, the whole block just taken is still to be heard, and the offset
  // comes out as an exact number.
  t.mock.method(performance, 'now', () => now);
  block(); // of 200 ms
  // Cancels the two corrections that the handler makes. At 25 pictures a second this is 0.04 − 0.2
  // = −0.16, so mediaTime is position − 0.15; the sound heard is at position − 0.2, and −50 ms +
  // 40 ms for painting gives −10.
  const drawn = 1 / render1.pace.paintRate - 0.2;
  const picture = { sourceId: 'clip', mediaTime: sound('clip')!.position + drawn + 0.01 };
  // The first two samples of a sound are not judged, so the third brings the report.
  for (let sample = 0; sample < 3; sample += 1) handleVideoSyncSample(core, render1, picture);
  const { code, details } = diagnostics.at(-1)!;
  assert.deepEqual([code, details.offsetMs], ['VIDEO_SYNC_OK', -10]);
});

test('the sound of a clip begins with its picture, wherever in a block that comes', async () => {
  const { render1, command, block, sound } = output();
  // With the guessed latency of 60 ms, a block 200 ms ahead gives a wait of 200 − 60 − 10 = 130
  // ms. One that was due 100 ms ago gives a negative figure, and the picture is asked for at once.
  for (const [id, nextBlockIn] of Object.entries({ 'before a block': 200, 'within a block': -100 })) {
    command(id);
    while (!((sound(id)?.mediaSamplesConsumed ?? 0) > 0)) {
      block();
      render1.timeline.expectBlock(clockNow() + nextBlockIn);
      await pause(10);
    }
    const shown = Number(render1.timeline.sound - render1.items.get(id)!.startedAtSample!);
    // Compared to the very sample: the sound taken must equal the time on the timeline since the
    // picture began.
    assert.equal(sound(id)!.mediaSamplesConsumed, shown, id);
  }
});

test('after a test pattern the sound of a clip is where its picture is', async () => {
  const { render1, command, block, until, sound } = output();
  command('clip');
  await until(() => (sound('clip')?.mediaSamplesConsumed ?? 0) > 0);
  render1.sound.startTest(Date.now(), clockNow());
  // Ten blocks are two seconds in which the pattern is heard. The clip's picture moves on
  // meanwhile, so its sound must not resume where it was left.
  for (let blocks = 0; blocks < 10; blocks += 1) {
    block();
    await pause(10);
  }
  render1.sound.endTest();
  block();
  // Takes blocks until one is louder than near silence, which shows that the clip is heard again.
  while (block() < 0.01) await pause(10);
  const shown = Number(render1.timeline.sound - render1.items.get('clip')!.startedAtSample!);
  assert.equal(sound('clip')!.mediaSamplesConsumed, shown);
});

test('a sound that breaks off comes back where the picture is, and its page tells operators', async () => {
  const { core, render1, command, block, until, sound, diagnostics, troubles } = output();
  // The sound is expected to start at recordStart, second 2, and not at trimStart. The sum for the
  // picture below counts from there.
  command('clip', { trimStart: 1, recordSource: true, recordStart: 2 });
  await until(() => (sound('clip')?.mediaSamplesConsumed ?? 0) > 0);
  const entry = render1.items.get('clip')!;
  const lost = sound('clip')!;
  // Tests in a file run one after the other, so the latest decoder is the one of this clip.
  process.kill(decoders.at(-1)!.pid!, 'SIGKILL');
  await until(() => !sound('clip'));
  // Makes the item look five seconds older, so that the check needn't be waited for.
  entry.at -= 5000;
  checkAudioSources(core);
  const next = sound('clip')!;
  assert.notEqual(next, lost);
  render1.timeline.moveSound(3 * 48_000); // more than is decoded ahead
  while (block() < 0.01) await pause(10);
  const picture = 2 + Number(render1.timeline.sound - entry.startedAtSample!) / 48_000;
  const heard = next.firstSecond + next.mediaSamplesConsumed / 48_000;
  // Both are seconds within the media file. The tolerance of 0.001 s is 48 samples.
  assert.ok(Math.abs(picture - heard) < 0.001, `${heard} s are heard under ${picture} s`);
  assert.deepEqual(
    diagnostics.map(({ code }) => code).filter((code) => code.startsWith('MEDIA_')),
    ['MEDIA_AUDIO_RESTARTED'],
  );
  assert.deepEqual(troubles, ['clip']);
});

test('a picture doesn’t wait for ever for a sound that never comes, and operators hear of that', async (t) => {
  // Accepts requests and never answers, so the sound gets neither data nor an error.
  const media = createServer(() => {}).listen(0, '127.0.0.1');
  // close() alone would leave the unanswered request open, and the test process with it.
  after(() => media.close().closeAllConnections());
  await once(media, 'listening');
  const { command, until, shown, troubles } = output(media);
  // Kept from before the mock, which would otherwise call itself.
  const { setTimeout: wait } = globalThis;
  const isLong = (ms = 0) => ms > 5000;
  // Timers of more than 5 s fire at once and shorter ones keep their time. The pause in until()
  // comes from node:timers/promises and is not touched by this.
  t.mock.method(globalThis, 'setTimeout', (run: () => void, ms?: number) => wait(run, isLong(ms) ? 0 : ms));
  command('clip');
  await until(() => shown.length > 0);
  assert.deepEqual([shown, troubles], [['clip'], ['clip']]);
});
