import { part, setText } from '../desk/page.ts';
import { state } from '../desk/state.ts';
import { escapeHtml } from '../desk/texts.ts';
import { chooseAccount } from '../senders/senderSelect.ts';
import { type DeskMessage, messageKey } from './deskMessage.ts';

const replySender = () => part<HTMLSelectElement>('replySender');
const typed = () => part<HTMLTextAreaElement>('replyText');

/** What was begun for other messages, by their keys: it is never sent to somebody else. */
const begun = new Map<string, string>();
let answered = '';

export function prepareReply(message: DeskMessage): void {
  const { subject } = message;
  setText('replyHint', hintFor(message));
  part<HTMLInputElement>('replySubject').value = /^re:/i.test(subject) ? subject : `Re: ${subject}`;
  const key = messageKey(message);
  if (key === answered) return;
  begun.set(answered, typed().value);
  typed().value = begun.get(key) ?? '';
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

/** It has been sent. */
export function emptyReply(message: DeskMessage): void {
  const key = messageKey(message);
  begun.delete(key);
  if (key === answered) typed().value = '';
}

const PARAGRAPH = 'margin:0 0 16px;color:#182234;font:400 15px/1.7 Arial,sans-serif';

/** A reply as programs show it that show HTML. */
export function textToHtml(text: string): string {
  const paragraphs = text
    .split(/\n{2,}/)
    .map((words) => `<p style="${PARAGRAPH}">${escapeHtml(words).replaceAll('\n', '<br>')}</p>`);
  return `<div style="font-family:Arial,sans-serif;color:#182234">${paragraphs.join('')}</div>`;
}
