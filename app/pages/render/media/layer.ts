import type { NdiVideoCommand } from '../../../shared/media.ts';

/** One clip or still on the output. */
export interface Layer {
  readonly id: string;
  readonly command: NdiVideoCommand;
  readonly element: HTMLElement;
  /** When it went on air, on the steady clock. */
  since: number;
  /** Its picture or its sound has come. */
  hasBegun?: boolean;
  /** True once the picture is there. */
  start(): Promise<boolean>;
  /** Milliseconds that it had run by then. */
  readonly ran?: number;
  setSound(on: boolean): void;
  fadeOut(ms: number): Promise<void>;
  remove(): void;
}
