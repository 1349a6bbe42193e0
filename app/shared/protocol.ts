import type { FormerValues, Placement } from './graphicPage.ts';
import type { NdiVideoCommand } from './media.ts';

/** Which outputs play a graphic. */
export type RenderTarget = 1 | 2 | 'both';

/**
 * One command to the render pages: a controller posts it to `/api/update` (with `renderTarget` beside it), and it
 * arrives as the event `update`, `update:render1` or `update:render2`. The row's field values stand beside these
 * keys (`keyOfField`); `colors`, `newsSuitePalette` and the logo addresses of `GraphicData` ride along in the same way.
 * Commands are idempotent, and one may arrive twice.
 */
export interface GraphicCommand {
  [field: string]: unknown;
  /** The rundown row, as text. It names the graphic on air, so one row stands at most once on an output. */
  itemId: string;
  /** The template's file name as the template list gives it. */
  template: string;
  /**
   * `animate-in` plays the graphic, or changes it in place when it is on air already; `animate-out` takes it out.
   * Without it a graphic on air changes in place, and one that isn't is loaded and not shown.
   */
  animation?: 'animate-in' | 'animate-out';
  placement?: Placement;
  /** Only for graphics that conform to OGraf v1: what the runtime page needs to show them. */
  templateDescriptor?: unknown;
  /** Set when the render page has to move the whole graphic (position mode "instance-transform"). */
  instanceTransform?: Placement;
  /** Seconds that the controller will leave it on air, for the clocks of other controllers; 0: until taken out. */
  hold?: number;
  /** Milliseconds on air after which that began to count. Whoever keeps the air notes it. */
  holdFrom?: number;
  /** The outputs that its row named. It may have made room on one of them since. */
  sentTo?: RenderTarget;
  /** Milliseconds that it is on air already, for a page that has to show it again and in its old place. */
  airedFor?: number;
  /** What was changed since it went on air, for the clocks of such a page. Whoever keeps the air notes it. */
  formerValues?: FormerValues;
  /** Plays, mutes or stops a clip; such a command has no graphic, and none of the keys of one. */
  ndiVideo?: NdiVideoCommand;
  /**
   * Without a template: the desktop does what the row says (`ActionRow`). All else that such a command tells is for the
   * clocks and forms of controllers, as anybody may send it.
   */
  action?: unknown;
}

/** The `itemId` under which render pages and controllers talk about the whole air, over the relayed event `template:size`. */
export const AIR = 'air';

/** Every render page of the account answers with its `PictureReport`, and before that, if asked so, its `AirReport`. */
export interface AirQuestion {
  itemId: typeof AIR | typeof PICTURE;
  asks: true;
}

/**
 * What a render page shows: its answer, and what it tells the server (`air:shown`) when it has connected. The server
 * then brings it up to date. Pictures of an output inside a controller (`?preview=1`) report nothing.
 */
export interface AirReport {
  itemId: typeof AIR;
  output: 1 | 2;
  /** The page's own clock as it tells this; all its times are read on that. */
  now: number;
  graphics: { command: GraphicCommand; since: number }[];
}

/** A page tells the server (`air:began`) that a clip's picture has come. */
export interface ClipStart {
  itemId: string;
  /** The page's own clock, now and when the picture came. */
  now: number;
  since: number;
  /** Seconds into the file where it began. */
  trimStart: number;
}

/** What a render page says when a graphic fails, in words that follow the graphic's name. */
export interface AirTrouble {
  itemId: typeof AIR;
  /** The `itemId` of the graphic. */
  row: string;
  trouble: string;
  /** It was not ready in time, and may be a moment later. */
  isLate?: boolean;
  /** What was told in these words holds no more. */
  isOver?: boolean;
}

/** The `itemId` under which render pages tell, over the same road, what their viewers see. */
export const PICTURE = 'picture';
/** How they call the test picture among what their viewers see. */
export const TEST_PICTURE = 'Test picture';

/** Told when the page has connected, when a controller asks for the air, and whenever it changes. */
export interface PictureReport {
  itemId: typeof PICTURE;
  output: 1 | 2;
  /** The page goes out to receivers, and speaks for every other page of the output. */
  isPainted: boolean;
  /** Graphics stand in the picture, or are still on their way out of it. Only painted pages tell. */
  hasGraphics: boolean;
  /** What else does, such as a test picture, in the operator's words. */
  besides: string[];
  /** Clips whose picture hasn't come yet, by their `itemId`. Only painted pages tell. */
  awaited: readonly string[];
  /** What lies under everything; empty when that is nothing. */
  ground: string;
}
