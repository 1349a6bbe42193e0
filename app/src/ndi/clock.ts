/**
 * The one clock of the outputs, in milliseconds since the epoch as this process started. Setting the
 * computer's clock doesn't move it: picture, sound and media all count on it.
 */
export const clockNow = (): number => performance.timeOrigin + performance.now();
