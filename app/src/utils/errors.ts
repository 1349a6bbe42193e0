/** How errors travel between processes and into diagnostics. */
export interface SerializedError {
  code: string;
  message: string;
  stack?: string;
}

interface Answering {
  statusCode?: number;
  code?: string;
  /** Seconds after which the caller may try again. */
  retryAfter?: number;
}

/** An error that knows how it is answered: an HTTP status, and a code where callers tell cases apart. */
export class ServiceError extends Error implements Answering {
  readonly statusCode?: number;
  readonly code?: string;
  readonly retryAfter?: number;

  constructor(message: string, { statusCode, code, retryAfter, cause }: Answering & ErrorOptions = {}) {
    super(message, cause === undefined ? undefined : { cause });
    this.name = 'ServiceError';
    if (statusCode !== undefined) this.statusCode = statusCode;
    if (code !== undefined) this.code = code;
    if (retryAfter !== undefined) this.retryAfter = retryAfter;
  }
}

/** An error that is answered with its own message and status. */
export function refusal(message: string, statusCode = 400): ServiceError {
  return new ServiceError(message, { statusCode });
}

/** An error that callers and diagnostics know by its code. */
export const coded = (message: string, code: string) => new ServiceError(message, { code });

/** What a caller did wrong is his to know and no failure of ours. */
export function isRefusal(error: unknown): boolean {
  return error instanceof ServiceError && error.statusCode !== undefined && error.statusCode < 500;
}

export function messageOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}

export const DISK_FULL = 'The disk of this computer is full';
export const isFullDisk = (error: unknown) => ['ENOSPC', 'SQLITE_FULL'].includes(codeOf(error) ?? '');

/** What a caller is told of an error: where a file lies on this computer is not his business. */
export function toldOf(error: unknown): string {
  if (isFullDisk(error)) return DISK_FULL;
  const syscall = error instanceof Error && 'syscall' in error ? error.syscall : undefined;
  return syscall ? messageOf(error).split(`, ${syscall} '`)[0]! : messageOf(error);
}

export function codeOf(error: unknown): string | undefined {
  const code = (error as { code?: unknown } | null | undefined)?.code;
  return typeof code === 'string' ? code : undefined;
}

export function serializeError(error: unknown, fallbackCode: string): SerializedError {
  if (!error) return { code: fallbackCode, message: 'Unknown NDI error' };
  const serialized: SerializedError = { code: codeOf(error) ?? fallbackCode, message: messageOf(error) };
  if (error instanceof Error && error.stack) serialized.stack = error.stack;
  return serialized;
}
