import type { SoundEnd } from '../../shared/music.ts';
import type { PaintedPage } from '../platform/DesktopPlatform.ts';
import type { SerializedError } from '../utils/errors.ts';
import type { NdiMediaAudioSource, NdiMediaCommandEntry } from './media.ts';
import { isRenderOutput, type OutputId } from './outputIds.ts';
import { LatestPicture } from './pictures/LatestPicture.ts';
import { OutputPace } from './pictures/OutputPace.ts';
import { Sending } from './sender/Sending.ts';
import type { EngineSettings } from './settings.ts';
import type { NdiMicrophoneInput } from './sound/microphones.ts';
import { Timeline } from './Timeline.ts';
import { Timing } from './Timing.ts';
import type { NdiTestPatternState } from './testPattern.ts';

const ROUTES: Record<OutputId, string> = {
  render1: '/1/{renderToken}',
  render2: '/2/{renderToken}',
  prompter: '/prompter',
  stageTimer: '/stage-timer',
};

/**
 * One output. Each of its concerns keeps its own figures: others read them, and change them by its methods only. Times
 * named "…At" are on the engine's clock unless they are text.
 */
export class NdiOutput {
  readonly route: string;
  readonly sourceName: string;
  readonly width: number;
  readonly height: number;

  window: PaintedPage | null = null;
  restartTimer?: NodeJS.Timeout;
  active = false;
  renderReady = false;
  responsive = true;
  loops: Promise<void>[] = [];
  lastError: SerializedError | null = null;
  /** When each repeating diagnostic was last raised, by its code. */
  readonly diagnosedAt = new Map<string, number>();

  readonly timeline: Readonly<Timeline> = new Timeline();
  readonly picture: Readonly<LatestPicture> = new LatestPicture();
  readonly pace: Readonly<OutputPace>;
  readonly sending: Readonly<Sending> = new Sending();

  videoBufferMs: number;
  audioBufferMs: number;

  /** How late its sound wakes up. */
  readonly soundLag = new Timing();
  audioMasterGain = 1;
  audioMasterMuted = false;
  /** The factors of the last block: of the master, and of each source in the mix. */
  heardMaster?: number;
  heardShare?: number;
  /** The last samples of sounds that were taken away: the next block leads them down to silence. */
  readonly brokenOff: number[][] = [];
  /** Of the programme: a test tone that takes its place leads it down to silence. */
  lastSamples: number[] = [];
  audioPeak = 0;
  audioUnderruns = 0;
  readonly microphones = new Map<string, NdiMicrophoneInput>();
  testPattern?: NdiTestPatternState;

  readonly audioSources = new Map<string, NdiMediaAudioSource>();
  /** How tracks ended, by their ids, since the last one began. */
  readonly musicEnds = new Map<string, SoundEnd>();
  readonly mediaSourceIds = new Set<string>();
  readonly mediaCommands = new Map<string, NdiMediaCommandEntry>();
  readonly mediaEndTimers = new Map<string, NodeJS.Timeout>();
  readonly naturallyEnded = new Set<string>();
  /** When an item's sound was last started again. */
  readonly audioRestartAt = new Map<string, number>();
  /** How long the page takes to show a clip's first picture, smoothed. */
  videoStartLatencyMs?: number;

  constructor(
    readonly id: OutputId,
    settings: EngineSettings,
  ) {
    const isRender = isRenderOutput(id);
    this.route = ROUTES[id];
    this.sourceName = settings.sourceNames[id];
    this.width = isRender ? settings.width : settings.auxWidth;
    this.height = isRender ? settings.height : settings.auxHeight;
    this.pace = new OutputPace(isRender ? settings.programOutputFrameRate : settings.auxOutputFrameRate);
    this.videoBufferMs = settings.bufferMs;
    this.audioBufferMs = settings.bufferMs;
  }
}
