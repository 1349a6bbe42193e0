import { parseStoredTime } from '../../../../shared/storedTime.ts';
import type { Arrival, InboxRepository } from '../../../repositories/mail/InboxRepository.ts';
import { pagesOf } from '../../../repositories/pagesOf.ts';

export interface Arrived {
  id: number;
  isContact: boolean;
  time: number;
  bytes: number;
}

/** Stands behind every date. */
const THE_END: Arrival = { date: '~', id: 0, bytes: 0 };

/** What came by the contact page and by e-mail, newest first. */
export function* arrivals(stored: InboxRepository): Generator<Arrived> {
  const contacts = newestFirst((last) => stored.contactsBefore(last), true);
  const mails = newestFirst((last) => stored.mailsBefore(last), false);
  let contact = contacts.next().value;
  let mail = mails.next().value;
  while (contact || mail) {
    if (contact && (!mail || contact.time >= mail.time)) {
      yield contact;
      contact = contacts.next().value;
    } else if (mail) {
      yield mail;
      mail = mails.next().value;
    }
  }
}

/** Reads a page at a time: there can be thousands. */
function* newestFirst(pageBefore: (last: Arrival) => Arrival[], isContact: boolean): Generator<Arrived, undefined> {
  for (const page of pagesOf(pageBefore, THE_END)) {
    for (const { id, date, bytes } of page) yield { id, isContact, time: parseStoredTime(date) ?? 0, bytes };
  }
}
