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
import {
  BLOCK_MS,
  BLOCK_SAMPLES,
  CHANNELS,
  interleavedFloat32ToPlanar,
  SAMPLE_RATE,
  SECOND_BYTES,
} from './audioBlocks.ts';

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
    if (!output.picture.isThere) {
      await pause(FIRST_FRAME_POLL_MS, undefined, { ref: false });
      due = clockNow();
      continue;
    }
    const wait = due - clockNow();
    if (wait > 0) await pause(wait, undefined, { ref: false });
    const now = clockNow();
    if (now < due) continue;
    output.sound.lag.take(now - due);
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
  const block = output.sound.nextBlock(core.buffer.bufferMs);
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

/** How much decoded sound a source holds before it may start, in bytes. */
export const audioPrebufferBytes = ({ audioBufferMs }: NdiOutput): number => (SECOND_BYTES * audioBufferMs) / 1000;

export function setOutputAudioControls(core: EngineCore, controls: Unread<OutputAudioControls>) {
  const { outputId } = controls;
  if (!isRenderOutput(outputId)) {
    throw new ServiceError('Audio output must be Render 1 or Render 2.', { code: 'NDI_AUDIO_OUTPUT_INVALID' });
  }
  const { sound } = core.outputs[outputId];
  sound.setMaster(controls);
  core.emitStatus(true);
  return { outputId, gain: sound.masterGain, muted: sound.masterMuted };
}
