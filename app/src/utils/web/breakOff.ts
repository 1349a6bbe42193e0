import type { ServerResponse } from 'node:http';

/**
 * Ends a stream that ought to go on. Its reader would take a clean end, or a connection that is merely closed, for the
 * end of the film.
 */
export function breakOff(response: ServerResponse): void {
  if (response.headersSent) response.socket?.resetAndDestroy();
  else response.end();
}
