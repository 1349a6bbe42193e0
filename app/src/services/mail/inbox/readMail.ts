import { type AddressObject, type ParsedMail, simpleParser } from 'mailparser';
import { stripHtml } from '../../../../shared/htmlText.ts';
import type { MailAddress } from '../../../../shared/mail/inbox.ts';
import { type InboundMessage, LONGEST_HTML, LONGEST_TEXT } from '../../../repositories/mail/MessageRepository.ts';
import { isEmailAddress } from '../../../utils/emailAddress.ts';
import { normalizeEmail } from '../entries.ts';
import { readableText, UNREADABLE, withReadableHead } from './unnamedCharset.ts';

const LONGEST_LINE = 998;
const LONGEST_HEAD = 100_000;
/** Nobody's answer to an answer goes further. */
const MOST_REFERENCES = 500;

/** What a mail itself says, as it is stored. */
export type ReadMail = Omit<InboundMessage, 'account_id' | 'mailbox' | 'imap_uid' | 'thread_key' | 'is_read'> & {
  from_email: string;
  /** Newest last. */
  references: string[];
};

/** Reads the source of a mail, which may end in the middle; null when it doesn't say from whom it is. */
export async function readMail(source: Uint8Array): Promise<ReadMail | null> {
  const mail = await parsed(withReadableHead(Buffer.from(source)));
  const from = firstAddress(mail.from);
  if (!from.email) return null;
  const html = mail.html || null;
  const references = [mail.references ?? []].flat().slice(-MOST_REFERENCES);
  return {
    message_id: line(mail.messageId),
    in_reply_to: line(mail.inReplyTo),
    references,
    references_json: JSON.stringify(references),
    from_name: line(from.name) ?? '',
    from_email: from.email.slice(0, LONGEST_LINE),
    to_json: JSON.stringify(allAddresses(mail.to)),
    cc_json: JSON.stringify(allAddresses(mail.cc)),
    reply_to_email: firstAddress(mail.replyTo).email || null,
    subject: line(mail.subject) ?? '',
    text_body: (mail.text?.trim() || stripHtml(html)).slice(0, LONGEST_TEXT),
    html_body: html?.slice(0, LONGEST_HTML) ?? null,
    received_at: dateIn(mail),
  };
}

/** What names no character set is UTF-8, or else Windows-1252 or Japanese. */
async function parsed(written: Buffer): Promise<ParsedMail> {
  const options = {
    // where HTML and text follow each other, as with the footer of a mailing list, both are read
    skipHtmlToText: kindOf(written) === 'text/html',
    skipTextToHtml: true,
    keepCidLinks: true,
  };
  const mail = await simpleParser(written, options);
  const isReadable = !`${mail.text}${mail.html}`.includes(UNREADABLE);
  const other = isReadable ? mail : await simpleParser(written, { ...options, defaultTextCharset: 'windows-1252' });
  return {
    ...mail,
    text: mail.text && readableText(mail.text, other.text!),
    html: mail.html && readableText(mail.html, other.html as string),
  };
}

/** The first that it names is its own. */
const kindOf = (source: Buffer): string | undefined =>
  /^content-type:\s*([\w/]+)/im.exec(source.subarray(0, LONGEST_HEAD).toString('latin1'))?.[1]?.toLowerCase();

/** Encoded words can have line breaks in them. */
const line = (text: string | undefined): string | null => text?.slice(0, LONGEST_LINE).replace(/[\r\n]+/g, ' ') || null;

type Addresses = AddressObject | AddressObject[] | undefined;

const addressesIn = (header: Addresses): MailAddress[] =>
  [header ?? []]
    .flat()
    .flatMap(({ value }) => value)
    .map(({ name, address }) => ({ name: name ?? '', email: normalizeEmail(address) }));

const firstAddress = (header: Addresses): MailAddress => addressesIn(header)[0] ?? { name: '', email: '' };

const allAddresses = (header: Addresses): MailAddress[] =>
  addressesIn(header).filter(({ email }) => isEmailAddress(email));

/** When it was written. A date that can't be read is none; the parser itself would say "now". */
function dateIn({ headerLines }: ParsedMail): string | null {
  const written = headerLines?.find(({ key }) => key === 'date')?.line.replace(/^date:/i, '');
  const date = new Date(written?.replace(/\s+/g, ' ') ?? '');
  return Number.isNaN(date.getTime()) ? null : date.toISOString();
}
