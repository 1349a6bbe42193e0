/** So long somebody stays signed in: seven days. */
export const SESSION_SECONDS = 7 * 24 * 60 * 60;
