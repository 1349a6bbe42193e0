import { EventEmitter, once } from 'node:events';
import type { AddressInfo, Server, Socket } from 'node:net';
import { buffer } from 'node:stream/consumers';
import startImap from 'hoodiecrow-imap';
import { type ParsedMail, simpleParser } from 'mailparser';
import { createTransport, type SendMailOptions } from 'nodemailer';
import { SMTPServer, type SMTPServerSession } from 'smtp-server';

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
  /** Says why a reader's address isn't taken, also after a while; without it, all are. */
  refuse?: Refusal | undefined;
  /** The same of a mail that it was given. */
  refuseMail?: Refusal | undefined;
  /** Says why the mailbox doesn't give out a mail; an empty reason is none: it hangs up. */
  withhold?: ((uid: number) => string | undefined) | undefined;
  /** Puts a mail into the mailbox, as it is or made from its parts. */
  deliver(mail: string | SendMailOptions): Promise<void>;
  mailbox: ReturnType<ReturnType<typeof startImap>['getMailbox']>;
  close(): void;
}

/** Says no, in words that can begin with a number of their own; without a word, it hangs up. */
type Refusal = (recipient: string) => string | undefined | Promise<string | undefined>;

const LOOPBACK = '127.0.0.1';

/** What an administrator enters to write from the provider's mailbox, and to read it. */
export const senderAt = ({
  email,
  password,
  smtpPort,
  imapPort,
}: Pick<MailServerStandIn, 'email' | 'password' | 'smtpPort' | 'imapPort'>) => ({
  email,
  smtpHost: LOOPBACK,
  smtpPort,
  smtpPassword: password,
  imapHost: LOOPBACK,
  imapPort,
  imapSecure: false,
  imapPassword: password,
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
    async onRcptTo({ address }, session, done) {
      const reason = await standIn.refuse?.(address);
      if (reason === undefined) done();
      else refuse(reason, session, done);
    },
    async onData(stream, session, done) {
      const received = await buffer(stream).catch(() => undefined);
      if (!received) return; // hung up in the middle
      const reason = await standIn.refuseMail?.(session.envelope.rcptTo[0]?.address ?? '');
      if (reason !== undefined) return refuse(reason, session, done);
      const mail = await simpleParser(received);
      sent.push(mail);
      done();
      events.emit('sent', mail);
    },
  });
  smtp.on('error', () => {}); // a client that hangs up
  const senders = new Set<Socket>();
  smtp.server.on('connection', (socket: Socket) => {
    senders.add(socket);
    socket.on('close', () => senders.delete(socket));
  });
  const refuse = (reason: string, { remotePort }: SMTPServerSession, done: (error: Error) => void) => {
    const [, code = 550, words] = /^(\d{3})? ?(.*)/.exec(reason)!;
    if (words) return done(Object.assign(new Error(words), { responseCode: Number(code) }));
    for (const socket of senders) if (socket.remotePort === remotePort) socket.destroy();
  };
  smtp.listen(ports[0], LOOPBACK);
  await once(smtp.server, 'listening');

  const imap = startImap({ users: { [email]: { password } }, plugins: ['ID', 'IDLE', 'ENABLE'] });
  const clients = new Set<Socket>();
  imap.server.on('connection', (client) => {
    clients.add(client.setNoDelay());
    client.on('error', () => {});
    client.on('close', () => clients.delete(client));
  });
  const giveOut = imap.getCommandHandler('UID FETCH');
  imap.setCommandHandler('UID FETCH', (connection, command, line, done) => {
    const reason = standIn.withhold?.(Number(command.attributes[0].value));
    if (reason === undefined) return giveOut(connection, command, line, done);
    if (reason === '') return void connection.socket.destroy();
    connection.send({ tag: command.tag, command: 'NO', attributes: [{ type: 'TEXT', value: reason }] });
    done();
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
