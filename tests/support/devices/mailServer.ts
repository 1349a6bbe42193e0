import { EventEmitter, once } from 'node:events';
import type { AddressInfo, Server, Socket } from 'node:net';
import { buffer } from 'node:stream/consumers';
import startImap from 'hoodiecrow-imap';
import { type ParsedMail, simpleParser } from 'mailparser';
import { createTransport, type SendMailOptions } from 'nodemailer';
import { SMTPServer } from 'smtp-server';

export interface MailServerStandIn {
  /** Whose mailbox it is, and how its owner signs in. */
  email: string;
  password: string;
  smtpPort: number;
  imapPort: number;
  /** What was sent through it, as its readers see it. */
  sent: ParsedMail[];
  /** Tells of each as "sent". */
  events: EventEmitter<{ sent: [ParsedMail] }>;
  /** How often somebody signed in to send. */
  signIns: number;
  /** Says why a mail isn't taken, also after a while; without it, all are. */
  refuse?: ((recipient: string) => string | undefined | Promise<string | undefined>) | undefined;
  /** Puts a mail into the mailbox, as it is or made from its parts. */
  deliver(mail: string | SendMailOptions): Promise<void>;
  mailbox: ReturnType<ReturnType<typeof startImap>['getMailbox']>;
  close(): void;
}

const LOOPBACK = '127.0.0.1';

/** What an administrator enters to write from the provider's mailbox, and to read it. */
export const senderAt = ({
  email,
  password,
  smtpPort,
  imapPort,
}: Pick<MailServerStandIn, 'email' | 'password' | 'smtpPort' | 'imapPort'>) => ({
  email,
  ...{ smtpHost: LOOPBACK, smtpPort, smtpPassword: password },
  ...{ imapHost: LOOPBACK, imapPort, imapSecure: false, imapPassword: password },
});

const portOf = (server: Server) => (server.address() as AddressInfo).port;

/** A mail provider with one mailbox. What is sent goes nowhere. */
export async function startMailServer(ports: [number, number] = [0, 0]): Promise<MailServerStandIn> {
  const [email, password] = ['news@torva.test', 'ferry-at-noon'];
  const events: MailServerStandIn['events'] = new EventEmitter();
  const sent: ParsedMail[] = [];

  const smtp = new SMTPServer({
    hideSTARTTLS: true,
    allowInsecureAuth: true,
    logger: false,
    onAuth({ username, password: given }, _session, done) {
      standIn.signIns += 1;
      if (username === email && given === password) done(null, { user: email });
      else done(new Error('Wrong user name or password'));
    },
    async onRcptTo({ address }, _session, done) {
      const reason = await standIn.refuse?.(address);
      done(reason ? Object.assign(new Error(reason), { responseCode: 550 }) : null);
    },
    async onData(stream, _session, done) {
      const received = await buffer(stream).catch(() => undefined);
      if (!received) return; // hung up in the middle
      const mail = await simpleParser(received);
      sent.push(mail);
      done();
      events.emit('sent', mail);
    },
  });
  smtp.on('error', () => {}); // a client that hangs up
  smtp.listen(ports[0], LOOPBACK);
  await once(smtp.server, 'listening');

  const imap = startImap({ users: { [email]: { password } }, plugins: ['ID', 'IDLE', 'ENABLE'] });
  const clients = new Set<Socket>();
  imap.server.on('connection', (client) => {
    clients.add(client);
    client.on('error', () => {});
    client.on('close', () => clients.delete(client));
  });
  imap.listen(ports[1], LOOPBACK);
  await once(imap.server, 'listening');

  const standIn: MailServerStandIn = {
    email,
    password,
    smtpPort: portOf(smtp.server),
    imapPort: portOf(imap.server),
    sent,
    events,
    signIns: 0,
    async deliver(mail) {
      const raw = typeof mail === 'string' ? mail : await sourceOf(mail);
      imap.appendMessage('INBOX', [], new Date(), raw);
    },
    mailbox: imap.getMailbox('INBOX'),
    close() {
      smtp.close();
      imap.server.close();
      for (const client of clients) client.destroy();
    },
  };
  return standIn;
}

async function sourceOf(mail: SendMailOptions): Promise<string> {
  const { message } = await createTransport({ streamTransport: true, buffer: true }).sendMail(mail);
  return (message as Buffer).toString('latin1');
}
