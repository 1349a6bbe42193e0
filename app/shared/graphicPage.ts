import type { GraphicColours } from './graphicColours.ts';

/**
 * How a render page drives the graphic in a frame. Every template page (ours, generated and imported ones) is of
 * the server's own origin and offers two window globals:
 *
 *     const page = frame.contentWindow as GraphicPage;
 *     await page.ografReady;                                  // there at the frame's load event
 *     await page.ografComponent.updateAction({ data });       // before play: sets up without a move; on air: changes in place
 *     await page.ografComponent.playAction();                 // settles when the graphic stands
 *     await page.ografComponent.stopAction();                 // settles when it is gone: the frame may go too
 *
 * The newest of play and stop wins; the one it overtakes settles as well, so remove a frame only if nothing was
 * played since. Playing a graphic that is on air changes nothing on the picture.
 */
export interface GraphicPage {
  ografComponent?: OgrafGraphic;
  ografReady?: Promise<ActionResult>;
}

/** The graphic element: the six methods of OGraf. */
export interface OgrafGraphic {
  load(options: LoadOptions): Promise<ActionResult>;
  dispose(): Promise<ActionResult>;
  playAction(options?: ActionOptions): Promise<ActionResult>;
  stopAction(options?: ActionOptions): Promise<ActionResult>;
  updateAction(options: ActionOptions & { data: GraphicData }): Promise<ActionResult>;
  customAction(options: { id: string; payload?: unknown }): Promise<ActionResult>;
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

/**
 * What a graphic is given: the row's field values (`f0`, `f1`, ...) and, beside them, the settings below. A graphic
 * keeps what an update doesn't name; null takes a setting back.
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
  /** The operator's font for all graphics. */
  font?: GraphicFont | null;
  /**
   * Addresses of the logo for dark and for light grounds: the row's standard logo, or else the uploaded one. Start, End
   * and Bug show the one that suits their ground.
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
