/*
 * Tries the SMTP login of a sender and then its mailbox, and stamps the outcome on its row. A
 * failure is first freed of passwords by `complaintOf`, then stored and thrown in the same words.
 */
import type { SenderTestResult } from '../../../../shared/mail/senders.ts';
import type { SenderRow } from '../../../repositories/mail/SenderRepository.ts';
import { refusal } from '../../../utils/errors.ts';
import type { MailFrame } from '../MailFrame.ts';
import { complaintOf } from './complaintOf.ts';
import { inMailbox } from './mailbox.ts';
import type { SenderAccounts } from './SenderAccounts.ts';
import { transportForAccount } from './transportForAccount.ts';

/** Signs in to the servers of a sender, and keeps what came of it with the sender. */
export async function testAccount(
  frame: MailFrame,
  senders: SenderAccounts,
  accountId: unknown,
): Promise<SenderTestResult> {
  // Stays outside the `try`: without a sender in use there is nothing to stamp.
  const sender = senders.getAccountRow(accountId, { enabledOnly: true });
  try {
    // One after the other, so IMAP isn't tried once SMTP has failed.
    const result = { smtp: await testSmtp(frame, sender), imap: await testImap(frame, sender) };
    senders.stored.stampTest(sender.id, null);
    return result;
  } catch (error) {
    const message = complaintOf(frame, sender, error);
    senders.stored.stampTest(sender.id, message);
    throw refusal(`Connection test failed: ${message}`);
  }
}

async function testSmtp(frame: MailFrame, sender: SenderRow): Promise<SenderTestResult['smtp']> {
  if (frame.isSimulated) return { ok: true, simulated: true };
  const transport = await transportForAccount(frame, sender);
  try {
    await transport.verify();
    return { ok: true };
  } finally {
    transport.close();
  }
}

async function testImap(frame: MailFrame, sender: SenderRow): Promise<SenderTestResult['imap']> {
  const hasMailbox = sender.imap_host && sender.imap_user && sender.imap_password_encrypted;
  // A mailbox that isn't fully set up is skipped, not counted as a failure.
  if (!hasMailbox) return { ok: false, skipped: true };
  // Nothing is left to do inside, since connecting, signing in and opening the mailbox are the
  // test.
  await inMailbox(frame, sender, () => {});
  return { ok: true, skipped: false };
}
