import type { EngineState } from '../EngineState.ts';
import { isRenderOutput } from '../outputIds.ts';
import type { NdiOutput } from '../outputs.ts';

const IDLE_RENDER_CAPTURE_FRAME_RATE = 10;
const IDLE_AUX_CAPTURE_FRAME_RATE = 2;
const IDLE_SEND_FRAME_RATE = 1;

/** Something plays on it, or somebody sees it. */
export const isInUse = ({ feeds }: EngineState, output: NdiOutput): boolean =>
  output.items.size > 0 || output.sound.sources.size > 0 || output.sending.isWatched || feeds.isStreamed(output.id);

const isNeeded = (state: EngineState, output: NdiOutput) => output.sound.test !== null || isInUse(state, output);

/** How often the output's page is painted now. An open microphone keeps it at full speed. */
export function captureFrameRate(state: EngineState, output: NdiOutput): number {
  if (isNeeded(state, output) || output.sound.microphones.areOpen) return output.pace.frameRate;
  const idle = isRenderOutput(output.id) ? IDLE_RENDER_CAPTURE_FRAME_RATE : IDLE_AUX_CAPTURE_FRAME_RATE;
  return Math.min(output.pace.setRate, idle);
}

/** How often a frame is sent now. */
export const sendFrameRate = (state: EngineState, output: NdiOutput): number =>
  isNeeded(state, output) ? output.pace.frameRate : Math.min(output.pace.setRate, IDLE_SEND_FRAME_RATE);

/** The rate as receivers are told it: at the engine's own rate the exact fraction. */
export function advertisedRate({ settings }: EngineState, rate: number): { frameRateN: number; frameRateD: number } {
  const { clockRate, frameRateN, frameRateD } = settings;
  return rate === clockRate ? { frameRateN, frameRateD } : { frameRateN: rate, frameRateD: 1 };
}
