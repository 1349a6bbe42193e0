/** So long somebody stays signed in: seven days. */
export const SESSION_SECONDS = 7 * 24 * 60 * 60;

/** What is said to whoever needs a session and has none. Pages know by it that theirs has ended. */
export const NO_SESSION = 'Authentication required';
