/*
 * Ties the inbox's controls to their handlers. Clicks on folders and messages are given as a table
 * of attributes, while the single buttons and the reply form get listeners of their own.
 */
import type { Click } from '../desk/clicks.ts';
import { part } from '../desk/page.ts';
import { state } from '../desk/state.ts';
import { bindMessageList, openFolder } from './messageList.ts';
import { keepChosenSender } from './replyForm.ts';
import { submitReply } from './submitReply.ts';
import { selectMessage } from './thread.ts';

export const INBOX_CLICKS: Click[] = [
  ['data-mail-filter', openFolder],
  ['data-message-id', ({ dataset }) => selectMessage(dataset.messageSource!, dataset.messageId!)],
];

/**
 * To be called once, when the page's elements exist; a second call would add the button listeners
 * again.
 */
export function bindInbox(): void {
  bindMessageList();
  part('backToMessages').addEventListener('click', () => {
    part('desk').classList.remove('open');
    // The selected message may have no row, when a filter hides it or it isn't drawn yet.
    document.querySelector('.msg[aria-selected=true]')?.scrollIntoView({ block: 'center' });
  });
  part('refreshMessage').addEventListener('click', () => {
    // Relies on a message being selected whenever this button can be pressed.
    const { sourceType, id } = state.selectedMessage!;
    selectMessage(sourceType, id);
  });
  part('replySender').addEventListener('change', keepChosenSender);
  part('replyForm').addEventListener('submit', submitReply);
}
