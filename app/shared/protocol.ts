/** Which outputs play a graphic. */
export type RenderTarget = 1 | 2 | 'both';
