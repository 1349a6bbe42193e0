/** How much is held back, in milliseconds, by the name of the buffer mode. */
export const BUFFER_MODES = { low: 50, balanced: 100, stable: 150, maximum: 250 } as const;
export type BufferMode = keyof typeof BUFFER_MODES;
