/** What a graphics update says about a clip (its `ndiVideo`). */
export interface ClipCommand {
  action?: string;
  itemId?: string;
  name?: string;
  connectionId?: number | string;
  path?: string;
  mediaType?: string;
  muted?: boolean;
  preserveAlpha?: boolean;
  sourceOnly?: boolean;
  sourceGroupId?: string;
  replaceGroupOnReady?: boolean;
  replaceAllOnReady?: boolean;
  trimStart?: number;
  playbackDuration?: number;
}

/** One clip or still on the output. */
export interface Layer {
  readonly id: string;
  readonly command: ClipCommand;
  readonly element: HTMLElement;
  /** True once the picture is there. */
  start(): Promise<boolean>;
  setSound(on: boolean): void;
  fadeOut(ms: number): Promise<void>;
  remove(): void;
}
