/*
 * Turns the name of an audience, or a list typed by hand, into recipients with valid, distinct
 * addresses. `peopleIn` yields raw people page by page, `recipientFrom` brings them into one
 * shape, and `resolveRecipients` filters and counts them.
 */
import { setImmediate } from 'node:timers/promises';
import type { MailAudience } from '../../../../shared/mail/broadcasts.ts';
import type { AudienceRepository, Reader } from '../../../repositories/mail/AudienceRepository.ts';
import { isEmailAddress } from '../../../utils/emailAddress.ts';
import { refusal } from '../../../utils/errors.ts';
import { isRecord } from '../../../utils/looseValues.ts';
import { firstName, normalizeEmail } from '../entries.ts';

export interface Recipient {
  name: string;
  email: string;
}

const MOST_RECIPIENTS = 1000;

export function listAudiences(stored: AudienceRepository): MailAudience[] {
  const { users, contacts, all } = stored.counts();
  return [
    { key: 'all_users', label: 'All registered users', count: users },
    { key: 'contacts', label: 'Website contacts', count: contacts },
    { key: 'all', label: 'Users + website contacts', count: all },
    { key: 'manual', label: 'Manual recipient list', count: null },
  ];
}

/** Everybody in an audience, each address once. */
export async function resolveRecipients(
  stored: AudienceRepository,
  audience: string,
  written: unknown,
): Promise<Recipient[]> {
  const found = new Map<string, Recipient>();
  for (const page of peopleIn(stored, audience, written)) {
    for (const recipient of page.map(recipientFrom)) {
      if (isEmailAddress(recipient.email) && !found.has(recipient.email)) found.set(recipient.email, recipient);
    }
    // Counts distinct valid addresses: 1000 pass, 1001 are refused. Checking after each page stops
    // a large audience early.
    if (found.size > MOST_RECIPIENTS) throw refusal(`A campaign can contain at most ${MOST_RECIPIENTS} recipients`);
    // Lets other work have its turn between two pages.
    await setImmediate();
  }
  return [...found.values()];
}

function* peopleIn(stored: AudienceRepository, audience: string, written: unknown): Iterable<unknown[]> {
  switch (audience) {
    case 'all_users':
    case 'users':
      return yield* stored.users();
    case 'contacts':
    case 'all_contacts':
      return yield* stored.contacts();
    case 'all':
      // Users go first, so for an address in both lists the user's name is the one that stays.
      yield* stored.users();
      return yield* stored.contacts();
    case 'manual':
    case 'custom':
      return yield listed(written);
    default:
      // Thrown when the first page is asked for, as a generator doesn't run before that.
      throw refusal('Choose a valid campaign audience');
  }
}

function listed(written: unknown): unknown[] {
  if (Array.isArray(written)) return written;
  // A run of separators counts as one. Blanks and a `\r` stay on the pieces, and pieces that are
  // no address fall out later.
  return typeof written === 'string' ? written.split(/[\n,;]+/) : [];
}

/**
 * A bare value is taken as the address, with an empty name.
 */
function recipientFrom(person: Reader | unknown): Recipient {
  const { name, email } = isRecord(person) ? person : { name: '', email: person };
  return { name: firstName(name), email: normalizeEmail(email) };
}
