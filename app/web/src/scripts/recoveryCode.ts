/** What the server hands out once. */
export interface RecoveryCode {
  recovery_code: string;
  recovery_code_expires_at: string;
}

/** The server writes "never" as the end of the year 2999. */
export const isForEver = (expiresAt: string) => new Date(expiresAt).getUTCFullYear() >= 2999;
