import { isEmailAddress } from '../../utils/emailAddress.ts';
import { messageOf, refusal } from '../../utils/errors.ts';
import { asText, isNothing, leadingInteger } from '../../utils/looseValues.ts';

/** How administrators fill in what the mail desk asks for, and what mail servers answer. */

/** A form as it came: anything may stand in its fields. */
export type Entry = Record<string, unknown>;

const LONGEST_NAME = 160;
export const LONGEST_HEADER = 998;
const LONGEST_FAILURE = 500;
/** Each of our mails has one reader: the server's answer says it all. */
const ALL_REJECTED = /^Can't send mail - all recipients were rejected: /;
/** How the TLS library says that it was answered in plain text. */
const WITHOUT_TLS = /SSL routines:.*(wrong version number|packet length too long)/;
/** A server that begins with TLS waits for us to speak first, and both libraries wait for its greeting. */
const UNGREETED = /Greeting never received|Failed to receive greeting/;

export const typed = (value: unknown): string => asText(value).trim();
export const normalizeEmail = (value: unknown): string => typed(value).toLowerCase();

export function assertEmail(value: unknown, label = 'Email address'): string {
  const email = normalizeEmail(value);
  if (!isEmailAddress(email)) throw refusal(`${label} is invalid`);
  return email;
}

/** The first that is filled in. */
export const firstName = (...names: unknown[]): string => (names.map(typed).find(Boolean) ?? '').slice(0, LONGEST_NAME);

/** A text that can stand in a mail's header. */
export function safeHeader(value: unknown, label: string): string {
  const text = typed(value);
  if (!text) throw refusal(`${label} is required`);
  if (/[\r\n]/.test(text)) throw refusal(`${label} contains invalid characters`);
  return text.slice(0, LONGEST_HEADER);
}

/** Switches come as they are, and from forms as text. */
export function toBoolean(value: unknown, fallback = false): boolean {
  if (isNothing(value) || value === '') return fallback;
  return typeof value === 'string' ? ['true', '1', 'on'].includes(value) : Boolean(value);
}

export function toPort(value: unknown, fallback: number): number {
  const port = leadingInteger(value);
  return port >= 1 && port <= 65_535 ? port : fallback;
}

/** What a mail server or its connection complains of, in one line and without the secrets. */
export function cleanProviderError(error: unknown, secrets: string[] = []): string {
  const message = messageOf(error ?? '') || 'Unknown mail provider error';
  if (WITHOUT_TLS.test(message)) return 'This port of the mail server does not begin with TLS';
  if (UNGREETED.test(message)) return 'The mail server says nothing. This port may need TLS, if that is off';
  const told = secrets.reduce((text, secret) => text.replaceAll(secret, '•••'), message);
  return told
    .replace(ALL_REJECTED, '')
    .replace(/[\r\n]+/g, ' ')
    .slice(0, LONGEST_FAILURE);
}
