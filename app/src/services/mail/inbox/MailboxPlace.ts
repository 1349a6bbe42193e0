import { setImmediate } from 'node:timers/promises';
import type { ImapFlow, MailboxObject } from 'imapflow';
import { MessageRepository } from '../../../repositories/mail/MessageRepository.ts';
import { SenderRepository, type SenderRow } from '../../../repositories/mail/SenderRepository.ts';
import { refusal } from '../../../utils/errors.ts';
import type { MailFrame } from '../MailFrame.ts';

const FIRST_LOOK = 100;

/** How far a sender's mailbox has been read, and which of its mails couldn't be had so far. Each step is kept. */
export class MailboxPlace {
  private constructor(
    private readonly stored: SenderRepository,
    private readonly senderId: number,
    private readonly mailbox: string,
    private readTo: number,
    private missing: number[],
  ) {
    this.keep();
  }

  /** Another mailbox, or one that counts anew, is read as for the first time: its last hundred. */
  static async in({ db }: MailFrame, sender: SenderRow, { uidValidity, uidNext }: MailboxObject) {
    const { id, synced_to: readTo, synced_mailbox: before } = sender;
    const stored = new SenderRepository(db);
    const { imap_user: user, imap_host: host, imap_port: port, imap_mailbox: name } = sender;
    // older versions didn't know the number at its end
    const mailbox = `${user}@${host}:${port}/${name} ${uidValidity} `;
    const next = uidNext || Number.POSITIVE_INFINITY;
    if (readTo !== null && next > readTo && mailbox.startsWith(before ?? '')) {
      return new MailboxPlace(stored, id, mailbox, readTo, JSON.parse(sender.missing_mails));
    }
    const messages = new MessageRepository(db);
    while (messages.forgetUids(id)) await setImmediate();
    return new MailboxPlace(stored, id, mailbox, Math.max(0, (uidNext || 0) - 1 - FIRST_LOOK), []);
  }

  /** What hasn't been had yet: new mails, then those that are missing, the one that was asked for last at the end. */
  async listWaiting(client: ImapFlow): Promise<number[]> {
    const wanted = [...this.missing, `${this.readTo + 1}:*`].join();
    // Some servers refuse to look through an empty mailbox.
    const isEmpty = client.mailbox && !client.mailbox.exists;
    const found = isEmpty ? [] : await client.search({ uid: wanted }, { uid: true });
    if (!found) throw refusal('The mail server does not list its mails');
    this.missing = this.missing.filter((uid) => found.includes(uid));
    this.keep();
    // an open range always has the last message in it
    const fresh = found.filter((uid) => uid > this.readTo).sort((one, other) => one - other);
    return [...fresh, ...this.missing];
  }

  /** Whether this one has never been asked for. */
  isNew(uid: number): boolean {
    return uid > this.readTo;
  }

  pass(uid: number, isMissing = false): void {
    this.readTo = Math.max(this.readTo, uid);
    this.missing = this.missing.filter((other) => other !== uid);
    if (isMissing) this.missing.push(uid);
    this.keep();
  }

  private keep(): void {
    const { mailbox, readTo, missing } = this;
    this.stored.update(this.senderId, {
      synced_mailbox: mailbox,
      synced_to: readTo,
      missing_mails: JSON.stringify(missing),
    });
  }
}
