/** More rows than a day of broadcasting has. All are written in one go, which holds up the outputs. */
export const MOST_ROWS = 2000;
/** On the hosted service. */
export const MOST_BYTES = 10_000_000;
