import type { Placement } from './graphicPage.ts';

/** One graphic that becomes a film, as a page or an outside system asks for it. */
export interface ExportRequest {
  /** The template's file name as the template list gives it. */
  template: string;
  fields?: Record<string, unknown>;
  /** Or the same as text, as rundown rows have it. */
  placement?: Placement | string;
  /** Milliseconds for which it stands between its way in and its way out. */
  duration?: number;
  fps?: number;
  /** Chosen by whoever wants to follow the export, or to cancel it. */
  jobId?: string | number;
  /** Only from this computer; the exports folder without it. */
  outputDir?: string;
  /** The film's name without its extension. */
  baseName?: string;
}

export interface ExportResult {
  status: 'ok';
  /** The address of a film in the exports folder. */
  file: string;
  filename: string;
  outputFile: string;
}

/** How far an export is, for whoever follows it. */
export interface ExportJobState {
  jobId: string;
  status: 'running' | 'cancelling' | 'complete' | 'cancelled' | 'failed';
  percent: number;
  phase: 'queued' | 'preparing' | 'rendering' | 'encoding' | 'complete' | 'cancelling' | 'cancelled' | 'failed';
  detail: string;
  /** How many pictures there are so far. */
  frame?: number;
  filename?: string;
  outputFile?: string;
  error?: string;
}

/** How many films the desktop makes, or has still to make. They end with it. */
export interface FilmsUnderWay {
  underWay: number;
}

export const MOST_FPS = 60;
/** Five minutes at 25 a second: with more, one film could fill a disk, and hold up the others for hours. */
const MOST_PICTURES = 7500;

/** Seconds for which a graphic may stand in a film. */
export const longestHold = (fps: number): number => Math.floor(MOST_PICTURES / fps);

/** The earth is rendered by itself, as long as it takes to turn, and has no transparency. */
export const isFilmedWhole = (template: string): boolean => /(^|\/)EarthAnimation\//.test(template);
