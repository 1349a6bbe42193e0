/*
 * Turns the operator's loose buffer settings into usable ones, stores them in the engine core and
 * in the outputs that are named, then restarts the live input and sends a status. The shared
 * buffer goes first, because the outputs fall back to it. The answer is read from the outputs
 * after the change, so it shows what was taken and not what was asked.
 */
import { BUFFER_MODES } from '../../shared/bufferModes.ts';
import type { Unread } from '../../shared/looseValues.ts';
import type { NdiBufferSettings } from '../../shared/outputs.ts';
import { isRecord } from '../utils/looseValues.ts';
import type { EngineCore } from './EngineCore.ts';
import { normalizeBufferMode } from './liveInput/jitter-buffer.ts';
import type { LiveInput } from './liveInput/LiveInput.ts';
import type { OutputId } from './outputIds.ts';
import type { NdiOutput } from './outputs.ts';
import { applyCaptureFrameRate } from './pictures/pacing.ts';
import { bufferMs, wholeNumber } from './settings.ts';

const ORDER: OutputId[] = ['render1', 'render2', 'stageTimer', 'prompter'];

/** Takes what the operator set; whatever is no usable value becomes one. Outputs that aren't named keep theirs. */
export function setBufferSettings(core: EngineCore, liveInput: LiveInput, settings: Unread<NdiBufferSettings>) {
  const bufferMode = normalizeBufferMode(settings.mode);
  const target = bufferMs(settings.targetBufferMs, BUFFER_MODES[bufferMode]);
  // Only an explicit false turns adaptive buffering off; a missing value leaves it on.
  core.buffer = { bufferMode, adaptiveBuffering: settings.adaptive !== false, bufferMs: target };
  const profiles = isRecord(settings.outputs) ? settings.outputs : {};
  for (const id of ORDER) {
    const profile = profiles[id];
    if (isRecord(profile)) applyProfile(core, core.outputs[id], profile);
  }
  liveInput.restart();
  core.emitStatus(true);
  return {
    mode: bufferMode,
    targetBufferMs: target,
    adaptive: core.buffer.adaptiveBuffering,
    outputs: Object.fromEntries(ORDER.map((id) => [id, profileOf(core.outputs[id])])),
  };
}

function applyProfile(
  core: EngineCore,
  output: NdiOutput,
  profile: Unread<NdiBufferSettings['outputs'][string]>,
): void {
  // The output's present rate is the fallback, so a profile that names only a buffer doesn't
  // change the speed.
  output.pace.set(wholeNumber(profile.fps, 1, core.settings.clockRate, output.pace.setRate));
  // Falls back to the shared buffer just stored in the core, not to the output's earlier value.
  output.videoBufferMs = bufferMs(profile.videoBufferMs, core.buffer.bufferMs);
  output.audioBufferMs = bufferMs(profile.audioBufferMs, core.buffer.bufferMs);
  applyCaptureFrameRate(core, output, true);
}

const profileOf = ({ pace, videoBufferMs, audioBufferMs }: NdiOutput) => ({
  fps: pace.setRate,
  videoBufferMs,
  audioBufferMs,
});
