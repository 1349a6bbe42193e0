/*
 * Plays music through real decoders and checks the samples that come out of output 1. Constant or
 * steadily rising test sounds make any click, hole or shift show up as a plain number. The helper
 * sends commands and pulls the mix block by block, waiting for the decoders in between, so that a
 * slow computer isn't mistaken for a gap. Other checks read the names of the sources, the ends in
 * the status and the diagnostics.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer } from 'node:http';
import { after, test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { serveSound, soundingOutput } from '../../../../tests/support/soundingOutput.ts';
import type { NdiMusicCommand } from '../../../shared/music.ts';
import { portOf } from '../../listening.ts';
import { clockNow } from '../clock.ts';
import { handleNdiVideoCommand } from '../playback/commands.ts';
import type { MediaSound } from '../playback/MediaSound.ts';
import { checkAudioSources } from '../playback/sounds.ts';
import { BLOCK_BYTES } from '../sound/audioBlocks.ts';
import { buildStatus } from '../status.ts';
import { handleMusicAudioCommand } from './commands.ts';

/** How long a rising sound takes. */
const SAMPLES_TO_FULL = 100 * 48_000;
/** The same value all the time: whatever jumps is our own doing. */
const LEVEL = 0.4;
const { server } = await serveSound(() => `aevalsrc=${LEVEL}|${LEVEL}:duration=120:sample_rate=48000`);

/** A player on output 1 and who listens there: to the left channel, without ever being faster than the decoders. */
function player(source = server) {
  const { core, render1, diagnostics, hear } = soundingOutput(source);
  // What is given in `more` comes last and wins over the defaults, even when it is undefined; one
  // test leaves out the gain that way.
  const tell = (action: NdiMusicCommand['action'], track = '', more: Partial<NdiMusicCommand> = {}) =>
    handleMusicAudioCommand(core, {
      action,
      sourceId: `torva-music-player-${track}`,
      routes: ['render1'],
      gain: 1,
      connectionId: 1,
      path: `${track}.wav`,
      name: track,
      ...more,
    });
  const tracks = () => [...render1.sound.sources.values()];
  // Sources that have ended or finished are not waited for, as they may never fill a whole block
  // again.
  const isDecoded = () =>
    tracks().every(({ ended, finished, buffer }) => ended || finished || buffer.length >= BLOCK_BYTES);
  const listen = async (blocks: number) => {
    const heard: number[] = [];
    for (let block = 0; block < blocks; block += 1) {
      while (!isDecoded()) await pause(5);
      // Samples are interleaved, so the even places are the left channel.
      heard.push(...hear().filter((_, index) => index % 2 === 0));
    }
    return heard;
  };
  const names = () => tracks().map(({ name }) => name);
  const ended = () => buildStatus(core).outputs.render1.musicEnds;
  return { core, render1, diagnostics, tell, listen, names, ended };
}

/**
 * The largest step between neighbouring samples: 0, 0.1, 0.4 gives 0.3. The first sample is
 * compared with itself and adds nothing.
 */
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
  // Both tracks have the same level, so their sum has to stay between 0.392 and 0.408 all through
  // the crossfade.
  assert.ok(
    crossfade.every((value) => value > LEVEL * 0.98 && value < LEVEL * 1.02),
    'neither a hole nor a hill',
  );
  tell('controls', '', { gain: 0.25 });
  const lowered = await listen(2);
  // A quarter of 0.4 is 0.1.
  assert.ok(near(lowered.at(-1), LEVEL / 4));
  tell('crossfade', 'third', { crossfadeSeconds: 0.05, gain: 0.25 });
  const next = await listen(4);
  // The next track comes in at the lowered level, so the sum may not fall below 0.096.
  assert.ok(next.every((value) => value > LEVEL * 0.24));
  tell('stop');
  const end = await listen(3);
  assert.deepEqual([names(), end.at(-1)], [[], 0]);

  // All parts are joined before measuring, so that a jump between two of them counts too. The
  // limit is 0.002 from one sample to the next.
  const jump = steepest([...heard, ...crossfade, ...lowered, ...next, ...end]);
  assert.ok(jump < LEVEL / 200, `a jump of ${jump}`);
});

test('whoever stops the music or clears the outputs doesn’t wait for a long crossfade', async () => {
  const { core, tell, listen, names } = player();
  const clear = () => handleNdiVideoCommand(core, { command: { action: 'stop' } });
  // Both ways have to end both tracks, the one going out and the one coming in.
  for (const stop of [() => tell('stop'), clear]) {
    tell('play', 'old');
    await listen(5);
    tell('crossfade', 'new', { crossfadeSeconds: 10 });
    const heard = await listen(8);
    // Makes sure that the stop falls into the crossfade: with 10 seconds to go, both tracks are
    // still there.
    assert.deepEqual(names(), ['old', 'new']);
    stop();
    heard.push(...(await listen(6)));
    assert.deepEqual([names(), heard.at(-1)], [[], 0]);
    assert.ok(steepest(heard) < LEVEL / 200);
  }
});

test('a track whose decoder dies or hangs goes on at the very sample, and says when it can’t', async () => {
  // Each value tells its own place in the file: 30 seconds in, it is 0.3. A decoder started again
  // at `from` has to go on along the same line.
  const song = await serveSound((from) => `aevalsrc=(t+${from})/100|(t+${from})/100:d=60:s=48000`);
  const { core, render1, tell, listen, names, ended, diagnostics } = player(song.server);
  tell('play', 'song');
  const { decoded } = [...render1.sound.sources.values()][0] as MediaSound;
  /** To the newest decoder. Its sound may come before anybody has told its number. */
  const signal = async (name: NodeJS.Signals) => {
    // The newest decoder may not have a process number yet, and there is nothing to signal before
    // that.
    while (!song.decoders.at(-1)?.pid) await pause(5);
    process.kill(song.decoders.at(-1)!.pid!, name);
  };
  const heard = [await listen(5)];
  await signal('SIGKILL');
  // what it had already given comes first, and that may be much
  while (song.decoders.length === 1) heard.push(await listen(5));
  // Goes on well into the second decoder's sound, so that the seam lies within what is checked.
  heard.push(await listen(20));

  // A stopped process stays alive and keeps its connection but gives nothing more, which is a hang
  // and not an end.
  await signal('SIGSTOP');
  // Resting sound is listened to so that the decoder is needed again; otherwise the loop gives it
  // a moment.
  do {
    if (decoded.isResting) heard.push(await listen(1));
    else await pause(5);
    // Puts the last arrival far into the past, so the stall is reached without waiting for it in
    // real time.
    decoded.lastCameAt = 1;
  } while (!decoded.isStalled(clockNow()));
  // Called by hand in place of the engine's regular check; this is what replaces the hanging
  // decoder.
  checkAudioSources(core);
  heard.push(await listen(20));
  const all = heard.flat();
  // Finds where the track began from one sample. A value of 0.0095 is place 45,600 in the file, so
  // it began at sample 2,400.
  const begun = 48_000 - Math.round(all[48_000]! * SAMPLES_TO_FULL);
  // The first second is left out because the track starts and fades in there. After it, each
  // sample is compared with the line; one block lost or played twice would shift all that follow.
  const wrong = all.findIndex(
    (value, at) => at > 48_000 && Math.abs(value - (at - begun) / SAMPLES_TO_FULL) > 0.000_001,
  );
  assert.equal(wrong, -1, `at ${wrong / 48_000} s`);

  // With the server gone no decoder can be started again, so the track has to end as broken off.
  song.server.close().closeAllConnections();
  // What was decoded before is still played, so the end comes only after that.
  while (names().length > 0) await listen(1);
  assert.deepEqual(ended(), { 'torva-music-player-song': 'brokeOff' });
  assert.equal(diagnostics.at(-1)!.code, 'MUSIC_BROKE_OFF');
});

test('a track plays where it is sent, leaves where it isn’t any more, and is silent at no level', async () => {
  const { core, render1, tell, listen, names } = player();
  tell('play', 'first');
  await listen(3);
  // `prompter` is no output that music goes to and is passed over, while output 1 loses the track
  // because it isn't named any more.
  tell('play', 'first', { routes: ['render2', 'prompter'] });
  const [leaving] = render1.sound.sources.keys();
  // The old track fades under its retired id. The new one on output 2 can therefore have the plain
  // id at once.
  assert.equal(leaving, 'torva-music-player-retired-1');
  const { sources } = core.outputs.render2.sound;
  assert.deepEqual([...sources.keys()], ['torva-music-player-first']);
  await listen(2);
  assert.deepEqual(names(), []);

  tell('play', 'second', { gain: undefined });
  assert.equal((await listen(3)).at(-1), 0);
  // Neither a connection of 0 nor a blank path makes a source, yet each of these commands still
  // retires what was there.
  tell('play', 'third', { connectionId: 0 });
  tell('play', 'fourth', { path: ' ' });
  // Nothing was listened to in between, so a silent track has to leave without a fade.
  assert.deepEqual(names(), [], 'what was silent is gone at once, and what has no file never came');
  tell('stop');
  assert.equal(sources.size, 0);

  tell('play', 'fifth');
  await listen(3);
  // A command for video, not for music: clearing the outputs reaches the music as well.
  handleNdiVideoCommand(core, { command: { action: 'stop' } });
  const cleared = await listen(7);
  assert.deepEqual([names(), cleared.at(-1)], [[], 0], 'whoever clears the outputs takes music out too');
});

test('of two tracks that come at once the newer one stays', async () => {
  const { tell, listen, names } = player();
  tell('crossfade', 'older', { crossfadeSeconds: 3 });
  // Comes while the older one is still rising, and its own 0.2 seconds are over long before the
  // older one's 3.
  tell('crossfade', 'newer', { crossfadeSeconds: 0.2 });
  await listen(5);
  assert.deepEqual(names(), ['newer']);
});

test('of each track the outputs tell whether it is there or how it ended', async () => {
  const { core, render1, tell, listen, ended } = player();
  const id = (track: string) => `torva-music-player-${track}`;
  // Cut to one second, so that it ends by itself within the blocks that follow.
  tell('play', 'whole', { duration: 1 });
  await listen(8);
  assert.deepEqual(ended(), { [id('whole')]: 'played' });
  tell('play', 'cleared');
  // A new play wipes the ends of earlier tracks, and one that is still there has no end to tell.
  assert.deepEqual(ended(), {});
  handleNdiVideoCommand(core, { command: { action: 'stop' } });
  // Told at once, without listening: the end is noted when the track is taken out and not when its
  // fade is over.
  assert.deepEqual(ended(), { [id('cleared')]: 'takenOut' });
  tell('play', 'silent');
  await listen(2);
  assert.deepEqual(ended(), { [id('silent')]: 'noSound' });

  // Accepts connections and never answers, so the decoder gets no sound and no error either.
  const hanging = createServer(() => {}).listen(0, '127.0.0.1');
  after(() => hanging.close().closeAllConnections());
  await once(hanging, 'listening');
  // Read when a decoder starts, so the track after this goes to the server that hangs.
  core.session!.serverBaseUrl = `http://127.0.0.1:${portOf(hanging)}`;
  tell('play', 'hanging');
  const { entry } = render1.sound.sources.get(id('hanging')) as MediaSound;
  checkAudioSources(core);
  // The check so far finds nothing wrong, since the track has only just been commanded.
  assert.deepEqual(ended(), {});
  // Makes the command 11 seconds older, so that the next check gives the track up without the test
  // having to wait.
  entry.at -= 11_000;
  checkAudioSources(core);
  await listen(2);
  assert.deepEqual(ended(), { [id('hanging')]: 'noSound' });
});
