import { part, setText } from '../desk/page.ts';
import { state } from '../desk/state.ts';
import { escapeHtml } from '../desk/texts.ts';
import { chooseAccount } from '../senders/senderSelect.ts';
import { type DeskMessage, messageKey } from './deskMessage.ts';

const replySender = () => part<HTMLSelectElement>('replySender');
const subject = () => part<HTMLInputElement>('replySubject');
const text = () => part<HTMLTextAreaElement>('replyText');

interface Written {
  subject: string;
  text: string;
}

/** What was begun for other messages, by their keys: it is never sent to somebody else. */
const begun = new Map<string, Written>();
let answered = '';

const written = (): Written => ({ subject: subject().value, text: text().value });

function write(reply: Written): void {
  subject().value = reply.subject;
  text().value = reply.text;
}

const emptyReplyTo = ({ subject }: DeskMessage): Written => ({
  subject: /^re:/i.test(subject) ? subject : `Re: ${subject}`,
  text: '',
});

export function prepareReply(message: DeskMessage): void {
  setText('replyHint', hintFor(message));
  const key = messageKey(message);
  if (key === answered) return;
  begun.set(answered, written());
  write(begun.get(key) ?? emptyReplyTo(message));
  begun.delete(key);
  answered = key;
  isChosen = false;
  proposeSender();
}

/** Whether somebody chose who answers the message that is open; and whom he chose last. */
let isChosen = false;
let chosen = '';

export function keepChosenSender(): void {
  isChosen = true;
  chosen = replySender().value;
}

/** Whose mailbox it came to, answers. */
export function proposeSender(): void {
  const { accountId } = state.selectedMessage ?? {};
  if (!isChosen) chooseAccount(replySender(), String(accountId), chosen);
}

/** Somebody can write in another one's name, and get the answer. */
function hintFor({ replyEmail, senderEmail, senderName }: DeskMessage): string {
  const isOther = replyEmail.toLowerCase() !== senderEmail.trim().toLowerCase();
  return `Replying to ${replyEmail || senderName}${isOther ? `, not to the sender ${senderEmail}` : ''}`;
}

/** Whether an answer was begun that nobody has got yet. */
export const isReplyBegun = () => [written(), ...begun.values()].some(({ text }) => text.trim() !== '');

/** It has been sent; what was written meanwhile stays. */
export function clearReply(message: DeskMessage, sent: string): void {
  const key = messageKey(message);
  if (begun.get(key)?.text === sent) begun.delete(key);
  if (key === answered && text().value === sent) write(emptyReplyTo(message));
}

const PARAGRAPH = 'margin:0 0 16px;color:#182234;font:400 15px/1.7 Arial,sans-serif';

/** A reply as programs show it that show HTML. */
export function textToHtml(text: string): string {
  const paragraphs = text
    .split(/\n{2,}/)
    .map((words) => `<p dir="auto" style="${PARAGRAPH}">${escapeHtml(words).replaceAll('\n', '<br>')}</p>`);
  return `<div style="font-family:Arial,sans-serif;color:#182234">${paragraphs.join('')}</div>`;
}
