import type { HubServer, HubSocket } from './hubState.ts';

type Connection = HubSocket['conn'];

/** In characters; long rundowns have millions, and are told anew with every change. */
const MOST_UNHEARD = 100_000_000;

/** A page that takes nothing any more is let go: what it should hear would fill the memory until the event library notices. */
export function letGoDeafPages(io: HubServer): void {
  io.engine.on('connection', (connection: Connection) => {
    let unheard = 0;
    connection.on('drain', () => {
      unheard = 0;
    });
    connection.on('packetCreate', ({ data }: { data?: string | Buffer }) => {
      unheard += data?.length ?? 0;
      if (unheard > MOST_UNHEARD) connection.close(true);
    });
  });
}
