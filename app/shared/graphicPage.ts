import type { GraphicColours } from './graphicColours.ts';

/**
 * How a render page drives the graphic in a frame. Every template page (ours, generated and imported ones) is of
 * the server's own origin and offers window globals, which are there at the frame's load event:
 *
 *     const page = frame.contentWindow as GraphicPage;
 *     await page.initializeOgraf({ data });                     // loads the graphic, where the page offers this;
 *     await page.ografReady;                                    // else the page loads it by itself, and it is told after
 *     await page.ografComponent.updateAction({ data });
 *     await page.ografComponent.playAction({});                 // the next step: the first time it comes in
 *     await page.ografComponent.stopAction({});                 // settles when it is gone
 *     await page.ografComponent.dispose({});
 *
 * This is what OGraf asks of every host, so graphics from anywhere work: each call has its parameters, `load` and every
 * `updateAction` have the whole data, and an answer with a status of 400 or more is a failure.
 */
export interface GraphicPage {
  initializeOgraf?(options: LoadOptions): Promise<ActionResult | undefined>;
  ografReady?: Promise<ActionResult | undefined>;
  ografComponent?: OgrafGraphic;
}

/** The graphic element: the six methods of OGraf. One that has nothing to say answers nothing. */
export interface OgrafGraphic {
  load(options: LoadOptions): Promise<ActionResult | undefined>;
  dispose(options: object): Promise<ActionResult | undefined>;
  playAction(options: ActionOptions): Promise<ActionResult | undefined>;
  stopAction(options: ActionOptions): Promise<ActionResult | undefined>;
  updateAction(options: ActionOptions & { data: GraphicData }): Promise<ActionResult | undefined>;
  customAction(options: { id: string; payload?: unknown }): Promise<ActionResult | undefined>;
  /** Only our own graphics have this. The render page puts its answer in its place before it plays them. */
  aired?(): Aired;
  /** Graphics that are made here say so; older ones don't. */
  readonly waitsForLetters?: true;
}

/** By field, what stood there on air before: each text with the milliseconds on air after which it went, oldest first. */
export type FormerValues = Readonly<Record<string, readonly (readonly [text: string, until: number])[]>>;

/** By this a clock goes on where it is on the other pages, though this one was loaded later. */
export interface Aired {
  /** Milliseconds. */
  airedFor: number;
  formerValues: FormerValues;
}

export interface ActionOptions {
  skipAnimation?: boolean;
}

export interface LoadOptions {
  data?: GraphicData;
  renderType?: 'realtime' | 'non-realtime';
  renderCharacteristics?: { resolution?: { width: number; height: number }; frameRate?: number };
}

export interface ActionResult {
  statusCode: number;
  statusMessage?: string;
  currentStep?: number;
}

/** Fails when a graphic's answer does. */
export function succeeded(result: ActionResult | undefined): void {
  const { statusCode = 200, statusMessage } = result ?? {};
  if (statusCode >= 400) throw new Error(statusMessage || `it answers ${statusCode}`);
}

/**
 * What a graphic is given, always as a whole: the row's field values (`f0`, `f1`, ...), what its manifest gives for
 * all others, and the settings below. One whose manifest allows no other properties is given no others.
 */
export interface GraphicData {
  [field: string]: unknown;
  /**
   * Where the graphic stands. Graphics of the position mode "graphic-data" place themselves by it, and full-frame
   * ones ignore it: the frame always covers the whole output. Only for the mode "instance-transform" does the render
   * page move the frame.
   */
  placement?: Placement | null;
  /** The operator's colour settings, while they are enabled. */
  colors?: GraphicColours | null;
  /** The rundown's palette; the News graphics prefer it to `colors`. */
  newsSuitePalette?: GraphicColours | null;
  /** On the outputs of a team, which may be anywhere: where times of day are meant that name no zone. */
  studioTimeZone?: string;
  /** The operator's font for all graphics. */
  font?: GraphicFont | null;
  /**
   * Addresses of the logo for dark and for light grounds: the row's standard logo, or else the uploaded one. Graphics
   * whose schema has a `v_logo_width` show the one that suits their ground.
   */
  standardLogoWhiteUrl?: string | null;
  standardLogoRgbUrl?: string | null;
}

/** Pixels from the corner, edge or centre that `origin` names to the same point of the graphic. */
export interface Placement {
  x: number;
  y: number;
  origin: string;
}

export interface GraphicFont {
  family: string;
  /** Address of the font's file, or of a stylesheet that brings it; neither for a font of the system. */
  file?: string;
  stylesheet?: string;
}
