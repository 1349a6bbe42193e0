/** Characters that a password needs, where somebody chooses one. The dashboard asks for more. */
export const SHORTEST_PASSWORD = 6;
export const PASSWORD_TOO_SHORT = `Password must be at least ${SHORTEST_PASSWORD} characters`;
