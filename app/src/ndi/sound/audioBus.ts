import { setTimeout as pause, setImmediate } from 'node:timers/promises';
import type { Unread } from '../../../shared/looseValues.ts';
import type { OutputAudioControls } from '../../../shared/outputs.ts';
import { ServiceError } from '../../utils/errors.ts';
import { clockNow } from '../clock.ts';
import type { EngineCore } from '../EngineCore.ts';
import { FOURCC_FLTP, type NdiAudioFrame } from '../frames.ts';
import { isRenderOutput } from '../outputIds.ts';
import type { NdiOutput } from '../outputs.ts';
import { MOST_MADE_UP_MS } from '../Timeline.ts';
import { fadeOutTestTone, testTone } from '../testPattern.ts';
import {
  BLOCK_BYTES,
  BLOCK_MS,
  BLOCK_SAMPLES,
  CHANNELS,
  glide,
  interleavedFloat32ToPlanar,
  mixInterleavedFloat32,
  rampFromLastSamples,
  rememberLastSamples,
  SAMPLE_RATE,
  samplesOf,
  shareOf,
} from './audioBlocks.ts';
import { gainOf, takeMicrophoneAudio } from './microphones.ts';

const MAX_AUDIO_CATCH_UP_BLOCKS = MOST_MADE_UP_MS / BLOCK_MS;
/** A loop that is late because it has too much to do must not become later by it. */
const LETTING_IN_MS = 50;
const FIRST_FRAME_POLL_MS = 10;
const FAILURE_PAUSE_MS = 100;

export type SendAudio = (output: NdiOutput, frame: NdiAudioFrame, id: number) => boolean;

/**
 * The sound of one output, and its clock: a block every 200 ms, whether or not anything is audible. A loop that
 * wakes late catches up; sound is never skipped to save time for the picture.
 */
export async function runAudioLoop(core: EngineCore, output: NdiOutput, sendAudio: SendAudio): Promise<void> {
  let due = clockNow();
  let block = 0;
  while (output.active) {
    if (output.picture.version === 0) {
      await pause(FIRST_FRAME_POLL_MS, undefined, { ref: false });
      due = clockNow();
      continue;
    }
    const wait = due - clockNow();
    if (wait > 0) await pause(wait, undefined, { ref: false });
    const now = clockNow();
    if (now < due) continue;
    output.soundLag.take(now - due);
    const blocks = Math.min(MAX_AUDIO_CATCH_UP_BLOCKS, Math.floor((now - due) / BLOCK_MS) + 1);
    for (let sent = 0; sent < blocks && output.active; sent += 1) {
      block += 1;
      try {
        sendBlock(core, output, block, sendAudio);
      } catch (error) {
        core.recordOutputError(output, error, 'NDI_AUDIO_SEND_FAILED');
        await pause(FAILURE_PAUSE_MS, undefined, { ref: false });
        break;
      }
      due += BLOCK_MS;
      output.timeline.expectBlock(due);
      // what was decoded meanwhile is let in, or the sources run dry
      const hasTime = blocks > 1 && blocks < MAX_AUDIO_CATCH_UP_BLOCKS && clockNow() - now < LETTING_IN_MS;
      if (hasTime) await setImmediate();
    }
    // the computer may also stand still while the sound makes up for a little: then it begins anew
    const hasMadeUpMost = blocks === MAX_AUDIO_CATCH_UP_BLOCKS;
    if (hasMadeUpMost && clockNow() - due > MOST_MADE_UP_MS) due = clockNow();
    output.timeline.expectBlock(due);
  }
}

/** Mixes the next block, gives it to whoever streams the output and to the sender, and moves the cursor on. */
function sendBlock(core: EngineCore, output: NdiOutput, id: number, sendAudio: SendAudio): void {
  const timecode = String(output.timeline.timecodeAt(output.timeline.sound));
  const block = nextBlock(core, output);
  core.feeds.notifyStream(output.id, 'audio', {
    outputId: output.id,
    sampleRate: SAMPLE_RATE,
    channels: CHANNELS,
    samples: BLOCK_SAMPLES,
    sampleFormat: 'f32le',
    timecode,
    data: block,
  });
  const frame: NdiAudioFrame = {
    sampleRate: SAMPLE_RATE,
    noChannels: CHANNELS,
    noSamples: BLOCK_SAMPLES,
    channelStrideBytes: BLOCK_SAMPLES * 4,
    fourCC: FOURCC_FLTP,
    timecode,
    data: interleavedFloat32ToPlanar(block, CHANNELS, BLOCK_SAMPLES),
  };
  sendAudio(output, frame, id);
  output.timeline.moveSound(BLOCK_SAMPLES);
  core.clearOutputError(output, 'NDI_AUDIO_SEND_FAILED');
}

/** The programme at the output's master level, or the test pattern, which is heard whatever the master says. */
export function nextBlock(core: EngineCore, output: NdiOutput): Buffer {
  for (const source of [...output.audioSources.values()]) {
    if (source.finished && source.playbackReady) source.finish();
  }
  const master = output.audioMasterMuted ? 0 : output.audioMasterGain;
  const lastMaster = output.heardMaster ?? master;
  output.heardMaster = master;
  const pattern = output.testPattern;
  if (pattern?.enabled) {
    const end = rampFromLastSamples(output.lastSamples.splice(0), CHANNELS, BLOCK_SAMPLES);
    const tone = testTone(output, pattern, BLOCK_SAMPLES);
    return measured(output, mixInterleavedFloat32([tone, end], CHANNELS, BLOCK_SAMPLES, 1));
  }
  const programme = mixOutputAudio(core, output) ?? Buffer.alloc(BLOCK_BYTES);
  if (pattern && (pattern.fadeOutEndSample ?? 0n) > output.timeline.sound) {
    return measured(output, fadeOutTestTone(output, pattern, programme, BLOCK_SAMPLES, master));
  }
  output.testPattern = undefined;
  glide(samplesOf(programme), lastMaster, master);
  rememberLastSamples(output, programme, CHANNELS, BLOCK_SAMPLES);
  return measured(output, programme);
}

function measured(output: NdiOutput, block: Buffer): Buffer {
  output.audioPeak = samplesOf(block).reduce((peak, value) => Math.max(peak, Math.abs(value)), 0);
  return block;
}

function mixOutputAudio(core: EngineCore, output: NdiOutput): Buffer | null {
  const blocks = output.brokenOff.splice(0).map((last) => rampFromLastSamples(last, CHANNELS, BLOCK_SAMPLES));
  let sources = 0;
  for (const source of sourcesInTime(output)) {
    if (output.audioSources.get(source.id) !== source) continue;
    if (source.ended && source.buffer.length === 0) {
      source.finish();
      continue;
    }
    // a muted source is played all the same: it keeps its place in time
    const before = source.presence;
    const block = source.take(BLOCK_SAMPLES);
    if (before > 0 || source.presence > 0) blocks.push(block);
    sources += source.presence ** 2;
  }
  for (const input of output.microphones.values()) {
    const block = takeMicrophoneAudio(input, core.buffer.bufferMs, output.timeline.nextBlockAt);
    if (block) blocks.push(block);
    if (input.level > 0) sources += 1;
  }
  const share = shareOf(sources);
  const lastShare = output.heardShare ?? share;
  output.heardShare = blocks.length > 0 ? share : undefined;
  return blocks.length > 0 ? mixInterleavedFloat32(blocks, CHANNELS, BLOCK_SAMPLES, share, lastShare) : null;
}

/** Those that begin come first: what they take the place of fades in the same block. */
const sourcesInTime = (output: NdiOutput) =>
  [...output.audioSources.values()]
    .filter(({ bufferReady, playbackReady, startSample }) => {
      return bufferReady && playbackReady && startSample <= output.timeline.sound;
    })
    .sort((a, b) => Number(a.hasBegun) - Number(b.hasBegun));

/** How much decoded sound a source holds before it may start, in bytes. */
export const audioPrebufferBytes = (core: EngineCore, output: NdiOutput): number =>
  (SAMPLE_RATE * CHANNELS * 4 * (output.audioBufferMs || core.buffer.bufferMs)) / 1000;

export function setOutputAudioControls(core: EngineCore, { outputId, gain, muted }: Unread<OutputAudioControls>) {
  if (!isRenderOutput(outputId)) {
    throw new ServiceError('Audio output must be Render 1 or Render 2.', { code: 'NDI_AUDIO_OUTPUT_INVALID' });
  }
  const output = core.outputs[outputId];
  if (gain !== undefined && gain !== null) output.audioMasterGain = gainOf(gain);
  if (muted !== undefined && muted !== null) output.audioMasterMuted = muted === true;
  core.emitStatus(true);
  return { outputId, gain: output.audioMasterGain, muted: output.audioMasterMuted };
}
