/*
 * Turns the service's loose options into one complete set of settings, with numbers held to a
 * range or replaced by a default. The full size, the clock rate and the buffer mode are worked out
 * first, because the auxiliary size, the output rates and the buffer length depend on them.
 */
import { BUFFER_MODES } from '../../shared/bufferModes.ts';
import { limited } from '../utils/looseValues.ts';
import { normalizeBufferMode } from './liveInput/jitter-buffer.ts';
import { OUTPUT_IDS, type OutputId } from './outputIds.ts';

export interface NdiLogger {
  debug?(message: string, details?: unknown): void;
  info?(message: string, details?: unknown): void;
  warn?(message: string, details?: unknown): void;
  error?(message: string, details?: unknown): void;
}

export interface NdiServiceOptions {
  logger?: NdiLogger;
  ndiModuleName?: string;
  width?: number;
  height?: number;
  frameRateN?: number;
  frameRateD?: number;
  programOutputFrameRate?: number;
  auxOutputFrameRate?: number;
  auxWidth?: number;
  auxHeight?: number;
  ndiBufferMode?: string;
  ndiAdaptiveBuffering?: boolean;
  ndiBufferMs?: number;
  sourceNames?: Partial<Record<OutputId, string>>;
  serverBaseUrl?: string;
  renderToken?: string;
}

/**
 * Derived from the function's result, so a field added there appears in the type by itself.
 */
export type EngineSettings = ReturnType<typeof resolveSettings>;

/** A buffer of 50 to 500 ms; nothing, 0 and what is no number give the fallback. */
export const bufferMs = (value: unknown, fallback: number): number =>
  limited(Number(value) || undefined, 50, 500, fallback);

/**
 * Stands in for a name that is missing or empty.
 */
const SOURCE_NAMES: Record<OutputId, string> = {
  render1: 'Torva Render 1',
  render2: 'Torva Render 2',
  prompter: 'Torva Prompter',
  stageTimer: 'Torva StageTimer',
};

/**
 * Rounds after limiting. With whole bounds the result can't leave them: 7679.6 becomes 7680 at
 * most. The fallback is rounded as well.
 */
export const wholeNumber = (value: unknown, min: number, max: number, fallback: number): number =>
  Math.round(limited(value, min, max, fallback));

export function resolveSettings(options: NdiServiceOptions) {
  const width = wholeNumber(options.width, 16, 7680, 1920);
  const height = wholeNumber(options.height, 16, 4320, 1080);
  const frameRateN = wholeNumber(options.frameRateN, 1, 120_000, 50);
  const frameRateD = wholeNumber(options.frameRateD, 1, 1001, 1);
  // Whole frames per second from 1 to 60: 60000/1001 gives 60, 120000/1 is cut to 60, and 1/1001
  // rounds to 0 and is lifted to 1.
  const clockRate = Math.min(60, Math.max(1, Math.round(frameRateN / frameRateD)));
  const bufferMode = normalizeBufferMode(options.ndiBufferMode);
  // The lower bounds and defaults shrink with the full size, so that no minimum passes its
  // maximum. A width of 1920 allows 640 to 1920 with 1280 as the default; a width of 320 leaves
  // only 320.
  return {
    ndiModuleName: options.ndiModuleName ?? '',
    width,
    height,
    auxWidth: wholeNumber(options.auxWidth, Math.min(640, width), width, Math.min(1280, width)),
    auxHeight: wholeNumber(options.auxHeight, Math.min(360, height), height, Math.min(720, height)),
    frameRateN,
    frameRateD,
    /** The highest rate of any output; one that runs at it is paced by the exact fraction. */
    clockRate,
    programOutputFrameRate: wholeNumber(options.programOutputFrameRate, 1, clockRate, Math.min(25, clockRate)),
    auxOutputFrameRate: wholeNumber(options.auxOutputFrameRate, 1, clockRate, Math.min(25, clockRate)),
    bufferMode,
    adaptiveBuffering: options.ndiAdaptiveBuffering !== false,
    bufferMs: bufferMs(options.ndiBufferMs, BUFFER_MODES[bufferMode]),
    sourceNames: Object.fromEntries(
      OUTPUT_IDS.map((id) => [id, (options.sourceNames?.[id] || SOURCE_NAMES[id]).trim().slice(0, 256)]),
    ) as Record<OutputId, string>,
    serverBaseUrl: options.serverBaseUrl,
    renderToken: options.renderToken,
  };
}
