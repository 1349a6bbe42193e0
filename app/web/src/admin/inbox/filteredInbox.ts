/*
 * Picks from the loaded inbox the messages that pass the folder, the source and the search
 * together, in the order in which they were loaded.
 */
import { state } from '../desk/state.ts';
import { type DeskMessage, isContact } from './deskMessage.ts';

/** What passes the filters. */
export function filteredInbox(): DeskMessage[] {
  const { inboxFilter: folder, sourceFilter: source } = state;
  const words = state.search.trim().toLowerCase();
  // A source other than "all" and "contact" lets through whatever isn't a contact message. An
  // empty search lets everything through.
  return state.inbox.filter(
    (message) =>
      (folder === 'all' || (folder === 'unread' ? !message.isRead : message.isReplied)) &&
      (source === 'all' || isContact(message) === (source === 'contact')) &&
      (!words || searchable(message).includes(words)),
  );
}

/** What is searched, made once: thousands of mails are gone through with each key. */
const searchableTexts = new WeakMap<DeskMessage, string>();

/**
 * Kept for each message object: changing its sender, subject or body in place would leave the old
 * text to be searched.
 */
function searchable(message: DeskMessage): string {
  const known = searchableTexts.get(message);
  if (known !== undefined) return known;
  const { senderName, senderEmail, subject, body } = message;
  const text = [senderName, senderEmail, subject, body].join(' ').toLowerCase();
  searchableTexts.set(message, text);
  return text;
}
