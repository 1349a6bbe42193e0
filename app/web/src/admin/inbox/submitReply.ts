/*
 * Sends the written reply to the message that is open. The message is fixed at the moment of
 * submitting; the entry is trimmed, checked and posted, and then the form, the list, the counts
 * and the conversation are brought up to date. Another message may be selected during the waits,
 * so the conversation is drawn again only if this one is still shown.
 */
import { randomId } from '../../../../pages/shared/randomId.ts';
import type { ReplyEntry } from '../../../../shared/mail/inbox.ts';
import { part } from '../desk/page.ts';
import { isRefusal, request } from '../desk/request.ts';
import { state } from '../desk/state.ts';
import { setSystemStatus } from '../desk/status.ts';
import { showToast, working } from '../desk/toast.ts';
import { type DeskMessage, messageKey } from './deskMessage.ts';
import { loadInbox } from './loadInbox.ts';
import { loadOverview } from './overview.ts';
import { clearReply, textToHtml } from './replyForm.ts';
import { loadConversation, pathOf, renderTimeline, selectMessage } from './thread.ts';

export async function submitReply(event: SubmitEvent): Promise<void> {
  event.preventDefault();
  const message = state.selectedMessage!;
  const accountId = part<HTMLSelectElement>('replySender').value;
  // Trimming writes the values back to the fields, so the check below sees blanks as empty, and
  // clearReply later finds the same text in the field that was sent.
  const [subject, text] = ['replySubject', 'replyText'].map(trimmed) as [string, string];
  // blanks alone have passed the browser's check
  if (!part<HTMLFormElement>('replyForm').reportValidity()) return;
  await working(event.submitter!, () => send(message, { accountId, subject, text, html: textToHtml(text) }));
}

function trimmed(id: string): string {
  const field = part<HTMLInputElement>(id);
  field.value = field.value.trim();
  return field.value;
}

/** Replies whose connection broke, with their keys: they may have been sent, and sent again they stay one mail. */
const unsure = new Map<string, string>();

async function post(path: string, body: ReplyEntry): Promise<void> {
  // The key belongs to the path and the whole body: the same reply sent again reuses it, while one
  // changed word or another sender gets a new one.
  const reply = path + JSON.stringify(body);
  const mailKey = unsure.get(reply) ?? randomId();
  unsure.set(reply, mailKey);
  await request(path, { method: 'POST', body, mailKey }).catch((error) => {
    // After a refusal the next try gets a new key; after other errors the key stays for the same
    // reply.
    if (isRefusal(error)) unsure.delete(reply);
    throw error;
  });
  unsure.delete(reply);
}

async function send(message: DeskMessage, body: ReplyEntry & { text: string }): Promise<void> {
  setSystemStatus('Sending reply', 'busy');
  try {
    await post(`${pathOf(message)}/reply`, body);
  } catch (error) {
    setSystemStatus('Reply failed', 'error');
    // Only the timeline is drawn again, so the form keeps what was written. It isn't awaited, so
    // the error goes on at once.
    if (isShown(message)) void loadConversation(message, renderTimeline);
    throw error;
  }
  clearReply(message, body.text);
  showToast(`Reply sent to ${message.replyEmail || message.senderName}.`);
  setSystemStatus('Mail system ready', 'ready');
  await Promise.all([loadInbox(), loadOverview()]);
  // Asked again after the waits: without it, somebody who has moved on would be pulled back to
  // this message.
  if (isShown(message)) await selectMessage(message.sourceType, message.id);
}

/** Meanwhile another one may have been selected. */
const isShown = (message: DeskMessage) => messageKey(state.selectedMessage!) === messageKey(message);
