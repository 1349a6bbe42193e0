import { setTimeout } from 'node:timers/promises';
import type { ParsedMail } from 'mailparser';
import { stripHtml } from '../../../app/shared/htmlText.ts';
import type { MailServerStandIn } from './mailServer.ts';

const READING_MS = 2000;

/** A mail as its reader sees it, with the addresses that its links lead to. */
export function describeMail(mail: ParsedMail): string {
  const links = [...String(mail.html || '').matchAll(/href="(https?:[^"]+)"/g)].map(([, address]) =>
    stripHtml(address),
  );
  return [`To ${addressIn(mail.to)}: "${mail.subject}"`, ...new Set(links)].join('\n              ');
}

const REFUSALS: Record<string, string> = {
  nobody: '550 No such reader',
  later: '450 Try again later',
  limit: '451 Too many messages this hour',
};

/** Readers with these names get nothing, and the provider says why. */
export function refuseSomeReaders(server: MailServerStandIn): void {
  server.refuse = (address) => REFUSALS[address.split('@')[0]!];
}

/** Whoever gets a mail answers it; of a broadcast, only one reader does. */
export function answerAsReader(server: MailServerStandIn): void {
  const answered = new Set<string>();
  server.events.on('sent', async (mail) => {
    const isBroadcast = mail.headers.has('list');
    const what = isBroadcast ? mail.subject : mail.messageId;
    if (!what || answered.has(what)) return;
    answered.add(what);
    await setTimeout(READING_MS);
    await server.deliver({
      from: addressIn(mail.to),
      to: addressIn(mail.replyTo ?? mail.from),
      subject: `Re: ${mail.subject?.replace(/^re: */i, '')}`,
      text: `Thank you, that helps.\n\n${(mail.text ?? '').replace(/^/gm, '> ')}`,
      inReplyTo: mail.messageId,
      references: [mail.references ?? [], mail.messageId ?? []].flat(2),
    });
  });
}

const addressIn = (header: ParsedMail['to']): string => [header ?? []].flat()[0]?.value[0]?.address ?? '';
