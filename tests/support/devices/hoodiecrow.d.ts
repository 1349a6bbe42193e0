/** The parts of the package that are used here; it brings no types. */
declare module 'hoodiecrow-imap' {
  import type { EventEmitter } from 'node:events';
  import type { Server } from 'node:net';

  interface Mailbox {
    messages: { uid: number; flags: string[]; raw: string }[];
    uidnext: number;
    uidvalidity: number;
  }

  interface ImapServer extends EventEmitter {
    server: Server;
    listen(port: number, host: string): void;
    getMailbox(path: string): Mailbox;
    appendMessage(path: string, flags: string[], internalDate: Date | string, raw: string): void;
  }

  export default function start(options: {
    users: Record<string, { password: string }>;
    storage?: Record<string, object>;
    plugins?: string[];
  }): ImapServer;
}
