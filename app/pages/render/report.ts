/** The desktop reads these lines from the page's console and shows or uses what they say. */
const PREFIX = '[Torva Diagnostic] ';

export interface PageDiagnostic {
  level: 'info' | 'warning' | 'error';
  code: string;
  title: string;
  message: string;
  suggestion?: string;
  details?: Record<string, unknown>;
}

export interface PlaybackReport {
  kind: 'playback-ended' | 'source-frame-rate' | 'video-sync-sample';
  sourceId: string;
  sourceName?: string;
  sourceFps?: number;
  mediaTime?: number;
  /** So many milliseconds ago it began, or began to wait for its picture. */
  ago?: number;
}

export function report(record: PageDiagnostic | PlaybackReport): void {
  console.log(PREFIX + JSON.stringify(record));
}
