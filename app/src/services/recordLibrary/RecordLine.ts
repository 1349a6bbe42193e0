/** Named records are JSON objects, also those that the library works out. */
export type RecordValue = Record<string, unknown>;

/** What reads and writes need of the session that they run on. */
export interface RecordLine {
  readonly isOpen: boolean;
  readonly userId: string;
  send(...parts: string[]): void;
}
