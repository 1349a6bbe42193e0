import type { SoundEnd } from '../../shared/music.ts';
import type { PaintedPage } from '../platform/DesktopPlatform.ts';
import type { SerializedError } from '../utils/errors.ts';
import type { NdiMediaItem } from './media.ts';
import { isRenderOutput, type OutputId } from './outputIds.ts';
import { LatestPicture } from './pictures/LatestPicture.ts';
import { OutputPace } from './pictures/OutputPace.ts';
import { Sending } from './sender/Sending.ts';
import type { EngineSettings } from './settings.ts';
import { OutputSound } from './sound/OutputSound.ts';
import { Timeline } from './Timeline.ts';

const ROUTES: Record<OutputId, string> = {
  render1: '/1/{renderToken}',
  render2: '/2/{renderToken}',
  prompter: '/prompter',
  stageTimer: '/stage-timer',
};

/**
 * One output. Each of its concerns keeps its own figures: others read them, and change them by its methods only. Every
 * other field is written by one module. Times named "…At" are on the engine's clock unless they are text.
 */
export class NdiOutput {
  readonly route: string;
  readonly sourceName: string;
  readonly width: number;
  readonly height: number;

  window: PaintedPage | null = null;
  restartTimer?: NodeJS.Timeout;
  windowOpenedAt = Number.NEGATIVE_INFINITY;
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
  readonly sound: Readonly<OutputSound>;

  videoBufferMs: number;
  audioBufferMs: number;

  /** How tracks ended, by their ids, since the last one began. */
  readonly musicEnds = new Map<string, SoundEnd>();
  /** What the rundown plays here, by its ids, in the order in which it was played. */
  readonly items = new Map<string, NdiMediaItem>();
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
    this.sound = new OutputSound(id, this.timeline);
    this.videoBufferMs = settings.bufferMs;
    this.audioBufferMs = settings.bufferMs;
  }
}
