import type { Placement } from '../../../shared/graphicPage.ts';
import type { PublicDescriptor, TemplateDescriptor } from '../../ograf/TemplateDescriptor.ts';
import type { SerializedError } from '../../utils/errors.ts';

/** What one film shows, how long and how large, and where it goes. */
export interface ExportOptions {
  /** Who wants it: accounts take turns. Nothing of its film may open it, as uploaded graphics are in there. */
  account: number;
  /** The template's file name as rundown rows have it. */
  template: string;
  /** Only for graphics that conform to OGraf v1. */
  templateDescriptor?: PublicDescriptor<TemplateDescriptor> | null;
  /** What a command carries of the graphic's data, under the same keys. */
  fields?: Record<string, unknown>;
  placement?: Placement;
  /** Milliseconds for which the graphic stands between its way in and its way out. */
  duration?: number;
  fps?: number;
  width?: number;
  height?: number;
  /** How many points of a picture there are for each of the film, in both directions. */
  captureScale?: number;
  /** The exports folder without it. */
  outputDir?: string;
  /** The film's name without its extension. */
  baseName?: string;
  /** Somebody at this computer wants it. All others are strangers, and their uploaded graphics programs of strangers. */
  isOperators?: boolean;
  /** Cancels the export, which then fails with an `AbortError`. */
  signal?: AbortSignal | undefined;
  onProgress?: ((progress: ExportProgress) => void) | undefined;
}

export interface ExportProgress {
  /** 0 to 100, whole. */
  percent: number;
  phase: 'preparing' | 'rendering' | 'encoding' | 'complete';
  detail: string;
  /** How many pictures there are so far. */
  frame: number;
}

/** An export as its own process is told of it. */
export interface ExportOrder extends Omit<ExportOptions, 'signal' | 'onProgress'> {
  /** Where this server answers on this computer. */
  port: number;
  exportsFolder: string;
  /** Programs of strangers know the server by this name only, and see nothing of the network around it. */
  strangersHost?: string | undefined;
}

export type OrderMessage = { type: 'export'; order: ExportOrder } | { type: 'cancel' };

export type ExportReport =
  | { type: 'progress'; progress: ExportProgress }
  | { type: 'written'; file: string }
  | { type: 'refused'; name: string; message: string }
  /** The process can't go on. */
  | { type: 'fatal'; error: SerializedError };
