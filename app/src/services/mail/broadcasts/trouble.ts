import type { Readable } from 'node:stream';
import type { NodemailerError } from 'nodemailer';
import type { MailTransport } from '../MailFrame.ts';

/** What is wrong when a mail isn't taken: its reader's address, itself, or its sender's server. Or nobody knows. */
export type Trouble = 'reader' | 'mail' | 'server' | 'unknown';

export function troubleOf({ code, command, responseCode = 0 }: NodemailerError, isHandedOver: boolean): Trouble {
  const isAddress = command === 'API' || (command === 'RCPT TO' && responseCode >= 500);
  if (code === 'EENVELOPE' && isAddress) return 'reader';
  // with its last words, a server that hangs up has refused the mail as well
  if (code === 'EENVELOPE' || code === 'EMESSAGE' || (code === 'ECONNECTION' && responseCode > 0)) return 'mail';
  return isHandedOver ? 'unknown' : 'server';
}

/** Tells whether the server has been given anything of the latest mail: from then on, its reader may have it. */
export function watchHandOver(transport: MailTransport): () => boolean {
  let latest: Readable | undefined;
  transport.use('stream', ({ message }, done) => {
    latest = undefined;
    message.processFunc((content) => {
      latest = content;
      return content;
    });
    done();
  });
  return () => latest?.readableDidRead ?? false;
}
