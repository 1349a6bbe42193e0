/** Milliseconds that only go forward: near the time of day, and untouched when somebody sets the computer's clock. */
export const steady = () => performance.timeOrigin + performance.now();
