/*
 * Draws the filtered inbox as a list that grows while it is scrolled. A changed filter goes into
 * the shared state, the matching messages are worked out again, and only the first part of them
 * becomes rows. Rows are kept for each message and used again, so a redraw need not disturb the
 * focus or the scroll position. An invisible watcher on the last element adds further rows.
 */
import { formatRelativeDate } from '../desk/dates.ts';
import { copyOf, note, part, setText } from '../desk/page.ts';
import { state } from '../desk/state.ts';
import { type DeskMessage, isContact, messageKey } from './deskMessage.ts';
import { filteredInbox } from './filteredInbox.ts';

/** So many entries are drawn at first, and again each time that somebody scrolls to the end. */
const DRAWN_AT_ONCE = 60;
const LONGEST_PREVIEW = 200;

/** All that pass the filters; the first of them are drawn. */
let shown: DeskMessage[] = [];
/**
 * Stays as it is when the inbox is loaded again, so a reader far down keeps the rows; only a
 * change of filter sets it back.
 */
let drawn = DRAWN_AT_ONCE;

/**
 * The key holds source and id, since a contact message and an e-mail may have the same id.
 */
export const entryOf = (key: string) => state.inbox.find((message) => messageKey(message) === key);

/** Other filters begin at the top of the list. */
function filterInbox(filters: Partial<Pick<typeof state, 'inboxFilter' | 'sourceFilter' | 'search'>>): void {
  Object.assign(state, filters);
  drawn = DRAWN_AT_ONCE;
  renderInbox();
  // After drawing, because `replaceRows` puts the former scroll position back.
  part('messages').scrollTop = 0;
}

export function renderInbox(): void {
  shown = filteredInbox();
  countFolders();
  setText('listLabel', state.inboxFilter === 'all' ? 'All messages' : state.inboxFilter);
  setText('listCount', shown.length === 1 ? '1 signal' : `${shown.length} signals`);
  // `drawRows` counts on at least one row, so the empty list is dealt with here.
  if (shown.length === 0) sayInList('Inbox clear.', 'No messages match this view.');
  else drawRows();
}

/** What stands there in place of messages. */
export function sayInList(...words: Parameters<typeof note>): void {
  const list = part('messages');
  list.role = 'group'; // nothing can be chosen
  // This also takes out the end marker. One note is fewer children than a row and the marker, so
  // the next drawing puts both back.
  list.replaceChildren(note(...words));
}

/**
 * Counts the whole inbox, not only what passes the filters.
 */
function countFolders(): void {
  const unread = state.inbox.filter(({ isRead }) => !isRead).length;
  for (const place of ['unreadCount', 'unreadContacts']) setText(place, unread);
  setText('inboxTotal', state.inbox.length);
  setText('inboxUnread', unread);
  setText('inboxReplied', state.inbox.filter(({ isReplied }) => isReplied).length);
}

function drawRows(): void {
  const rows = shown.slice(0, drawn).map(rowOf);
  const list = part('messages');
  list.role = 'listbox';
  // The one more is the end marker: 60 rows make 61 children. When the same rows already stand in
  // the same order, nothing is moved and the focus stays.
  if (list.childElementCount !== rows.length + 1 || rows.some((row, at) => row !== list.children[at])) {
    replaceRows(list, rows);
  }
  // one stop for the Tab key; arrows lead to the others
  for (const row of rows) row.tabIndex = -1;
  // The selected row is the stop, or the first one when the selected message isn't among the rows.
  (rows.find(({ ariaSelected }) => ariaSelected === 'true') ?? rows[0]!).tabIndex = 0;
}

/** A row that stays keeps the focus, and the list its place. */
function replaceRows(list: HTMLElement, rows: HTMLElement[]): void {
  // Read before the rows are replaced, since taking them out loses both the position and the
  // focus.
  const { scrollTop } = list;
  const focused = list.querySelector<HTMLElement>(':focus');
  list.replaceChildren(...rows, endOfList);
  list.scrollTop = scrollTop;
  focused?.focus({ preventScroll: true });
  watchEnd();
}

const rowsOfMessages = new WeakMap<DeskMessage, HTMLElement>();

/**
 * Selection and the mark for unread are set at each drawing. The other contents are written once
 * in `newRow`, so they change only with a new message object.
 */
function rowOf(message: DeskMessage): HTMLElement {
  const row = rowsOfMessages.get(message) ?? newRow(message);
  rowsOfMessages.set(message, row);
  row.ariaSelected = String(isSelected(message));
  row.classList.toggle('new', !message.isRead);
  return row;
}

/**
 * Compared by key, because after a reload the same message is another object.
 */
const isSelected = (message: DeskMessage) =>
  state.selectedMessage !== undefined && messageKey(state.selectedMessage) === messageKey(message);

function newRow(message: DeskMessage): HTMLElement {
  const { id, sourceType, senderName, subject, body, createdAt, isReplied } = message;
  const row = copyOf('messageRow', {
    sender: senderName,
    age: formatRelativeDate(createdAt),
    subject,
    body: body.slice(0, LONGEST_PREVIEW) || 'No preview available',
    chip: isReplied ? 'Replied' : isContact(message) ? 'Web' : 'Email',
  });
  // A click on the row reads these two to select the message.
  Object.assign(row.dataset, { messageId: id, messageSource: sourceType });
  row.querySelector('time')!.dateTime = createdAt;
  row.querySelector('.chip')!.classList.toggle('good', isReplied);
  return row;
}

/** Draws more when it comes into view. */
const endOfList = document.createElement('div');
endOfList.className = 'end-of-list';

const scrolling = new IntersectionObserver((changes) => {
  // Several changes may come together; only the last tells where the marker is now.
  if (!changes.at(-1)!.isIntersecting || drawn >= shown.length) return;
  // With 130 matches, 60 rows are drawn, then 60 more, then the last 10. `drawn` is 180 by then,
  // which ends the growing.
  endOfList.before(...shown.slice(drawn, drawn + DRAWN_AT_ONCE).map(rowOf));
  drawn += DRAWN_AT_ONCE;
  watchEnd();
});

/** It is told where the end is only once, so it is asked again after each change. */
function watchEnd(): void {
  // Observing anew makes the observer report once more, even if the marker never left the view. So
  // a tall window keeps filling until the marker is out of sight or no message is left.
  scrolling.unobserve(endOfList);
  scrolling.observe(endOfList);
}

function moveByArrows(event: KeyboardEvent): void {
  const row = (event.target as Element).closest('.msg');
  const next = { ArrowDown: row?.nextElementSibling, ArrowUp: row?.previousElementSibling }[event.key];
  // Stops at both ends: before the first row there is nothing, and the marker after the last isn't
  // a message. Other keys find no entry and keep their usual effect.
  if (!next?.matches('.msg')) return;
  event.preventDefault();
  (next as HTMLElement).focus();
}

/**
 * The arrow keys are heard on the list itself, so rows that are added later need no listeners.
 */
export function bindMessageList(): void {
  const search = part<HTMLInputElement>('messageSearch');
  search.addEventListener('input', () => filterInbox({ search: search.value }));
  const source = part<HTMLSelectElement>('sourceFilter');
  source.addEventListener('change', () => filterInbox({ sourceFilter: source.value as typeof state.sourceFilter }));
  part('messages').addEventListener('keydown', moveByArrows);
}

export function openFolder(folder: HTMLElement): void {
  // Marked before filtering, so that just the pressed folder shows as chosen.
  for (const other of document.querySelectorAll('[data-mail-filter]')) other.ariaPressed = String(other === folder);
  filterInbox({ inboxFilter: folder.dataset.mailFilter as typeof state.inboxFilter });
}
