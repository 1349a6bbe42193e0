/** The parts of the package that are used here; it brings no types. */
declare module 'hoodiecrow-imap' {
  import type { EventEmitter } from 'node:events';
  import type { Server, Socket } from 'node:net';

  interface Mailbox {
    messages: { uid: number; flags: string[]; raw: string }[];
    uidnext: number;
    uidvalidity: number;
  }

  interface Connection {
    socket: Socket;
    send(answer: object): void;
  }
  interface Command {
    tag: string;
    /**
     * For UID FETCH, the first one holds the uid as text; mailServer.ts makes a number of it.
     */
    attributes: [{ value: string }, ...unknown[]];
  }
  // Whoever answers in place of the package's own handler has to call done as well, unless the
  // connection is destroyed. To pass commands on, fetch the old handler before setting the new
  // one.
  type Handler = (connection: Connection, command: Command, line: string, done: () => void) => void;

  interface ImapServer extends EventEmitter {
    server: Server;
    listen(port: number, host: string): void;
    getCommandHandler(name: string): Handler;
    setCommandHandler(name: string, handler: Handler): void;
    getMailbox(path: string): Mailbox;
    appendMessage(path: string, flags: string[], internalDate: Date | string, raw: string): void;
  }

  export default function start(options: {
    users: Record<string, { password: string }>;
    storage?: Record<string, object>;
    plugins?: string[];
  }): ImapServer;
}
