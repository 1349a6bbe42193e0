import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { serveSound, soundingOutput } from '../../../../tests/support/soundingOutput.ts';
import type { NdiMusicCommand } from '../../../shared/music.ts';
import { BLOCK_BYTES } from '../audioBlocks.ts';
import { handleNdiVideoCommand } from '../playback/commands.ts';
import { handleMusicAudioCommand } from './commands.ts';

/** The same value all the time: whatever jumps is our own doing. */
const LEVEL = 0.4;
const server = await serveSound(`aevalsrc=${LEVEL}|${LEVEL}:duration=120:sample_rate=48000`);

/** A player on output 1 and who listens there: to the left channel, without ever being faster than the decoders. */
function player() {
  const { core, render1, hear } = soundingOutput(server);
  const tell = (action: NdiMusicCommand['action'], track = '', more: Partial<NdiMusicCommand> = {}) =>
    handleMusicAudioCommand(core, {
      ...{ action, sourceId: `torva-music-player-${track}`, routes: ['render1'], gain: 1 },
      ...{ connectionId: 1, path: `${track}.wav`, name: track, ...more },
    });
  const tracks = () => [...render1.audioSources.values()];
  const isDecoded = () =>
    tracks().every(({ ended, finished, buffer }) => ended || finished || buffer.length >= BLOCK_BYTES);
  const listen = async (blocks: number) => {
    const heard: number[] = [];
    for (let block = 0; block < blocks; block += 1) {
      while (!isDecoded()) await pause(5);
      heard.push(...hear().filter((_, index) => index % 2 === 0));
    }
    return heard;
  };
  const names = () => tracks().map(({ name }) => name);
  return { core, render1, tell, listen, names };
}

const steepest = (sound: number[]) =>
  sound.reduce((most, value, index) => Math.max(most, Math.abs(value - (sound[index - 1] ?? value))), 0);
const near = (value: number | undefined, wanted: number) => Math.abs(value! - wanted) < 0.001;

test('tracks follow each other, at any level, without a click or a hole', async () => {
  const { tell, listen, names } = player();
  tell('play', 'first');
  const heard = await listen(5);
  assert.ok(near(heard.at(-1), LEVEL));

  tell('crossfade', 'second', { crossfadeSeconds: 1 });
  const crossfade = await listen(8);
  assert.deepEqual(names(), ['second']);
  assert.ok(
    crossfade.every((value) => value > LEVEL * 0.98 && value < LEVEL * 1.02),
    'neither a hole nor a hill',
  );
  tell('controls', '', { gain: 0.25 });
  const lowered = await listen(2);
  assert.ok(near(lowered.at(-1), LEVEL / 4));
  tell('crossfade', 'third', { crossfadeSeconds: 0.05, gain: 0.25 });
  const next = await listen(4);
  assert.ok(next.every((value) => value > LEVEL * 0.24));
  tell('stop');
  const end = await listen(3);
  assert.deepEqual([names(), end.at(-1)], [[], 0]);

  const jump = steepest([...heard, ...crossfade, ...lowered, ...next, ...end]);
  assert.ok(jump < LEVEL / 200, `a jump of ${jump}`);
});

test('a track plays where it is sent, leaves where it isn’t any more, and is silent at no level', async () => {
  const { core, render1, tell, listen, names } = player();
  tell('play', 'first');
  await listen(3);
  tell('play', 'first', { routes: ['render2', 'prompter'] });
  const [leaving] = render1.audioSources.keys();
  assert.equal(leaving, 'torva-music-player-retired-1');
  const { audioSources } = core.outputs.render2;
  assert.deepEqual([...audioSources.keys()], ['torva-music-player-first']);
  await listen(2);
  assert.deepEqual(names(), []);

  tell('play', 'second', { gain: undefined });
  assert.equal((await listen(3)).at(-1), 0);
  tell('play', 'third', { connectionId: 0 });
  tell('play', 'fourth', { path: ' ' });
  assert.deepEqual(names(), [], 'what was silent is gone at once, and what has no file never came');
  tell('stop');
  assert.equal(audioSources.size, 0);

  tell('play', 'fifth');
  await listen(3);
  handleNdiVideoCommand(core, { command: { action: 'stop' } });
  const cleared = await listen(7);
  assert.deepEqual([names(), cleared.at(-1)], [[], 0], 'whoever clears the outputs takes music out too');

  tell('play', 'sixth');
  handleNdiVideoCommand(core, { command: { action: 'stop' } });
  assert.equal(render1.takenOutUnheard, 'torva-music-player-sixth');
  tell('play', 'sixth');
  assert.equal(render1.takenOutUnheard, null);
  tell('stop');
});
