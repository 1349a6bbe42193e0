import type { ImapFlow, MailboxObject } from 'imapflow';
import type { SenderRow } from '../../../repositories/mail/SenderRepository.ts';
import { refusal } from '../../../utils/errors.ts';
import type { MailFrame } from '../MailFrame.ts';

/** More than the longest part of a mail that is fetched. */
const LONGEST_ANSWER_BYTES = 16_000_000;
/** A server that always sends a little more never ends by itself. What came until then stays. */
const LONGEST_VISIT_MS = 10 * 60_000;

/** A client of the sender's mailbox, not yet connected. */
async function createImapClient(frame: MailFrame, sender: SenderRow): Promise<ImapFlow> {
  if (!sender.imap_host) throw refusal('No IMAP server is set up for this sender');
  const { ImapFlow } = await import('imapflow');
  return new ImapFlow({
    host: sender.imap_host,
    port: sender.imap_port || 993,
    secure: Boolean(sender.imap_secure),
    auth: { user: sender.imap_user ?? '', pass: frame.vault.decrypt(sender.imap_password_encrypted) },
    logger: false,
    disableAutoIdle: true,
    connectionTimeout: 15_000,
    greetingTimeout: 15_000,
    socketTimeout: 30_000,
    maxResponseSize: LONGEST_ANSWER_BYTES,
  });
}

/** Opens a sender's mailbox while something is done in it; nothing there can be changed. */
export async function inMailbox<Result>(
  frame: MailFrame,
  sender: SenderRow,
  work: (client: ImapFlow, mailbox: MailboxObject) => Result | Promise<Result>,
): Promise<Result> {
  const client = await createImapClient(frame, sender);
  // Nobody may miss them, or the process ends; whoever waits for an answer is told as well.
  client.on('error', () => {});
  const impatience = setTimeout(() => client.close(), LONGEST_VISIT_MS).unref();
  try {
    await client.connect();
    return await work(client, await client.mailboxOpen(sender.imap_mailbox || 'INBOX', { readOnly: true }));
  } catch (error) {
    throw inWordsOfServer(error);
  } finally {
    clearTimeout(impatience);
    await client.logout().catch(() => {});
  }
}

/** The client itself only says "Command failed". */
function inWordsOfServer(error: unknown): unknown {
  const { responseText } = Object(error) as { responseText?: unknown };
  return typeof responseText === 'string' && responseText ? refusal(responseText) : error;
}
