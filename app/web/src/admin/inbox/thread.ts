/*
 * Shows the message chosen in the list together with its conversation, and marks it read.
 * selectMessage draws the list's entry at once, then loadConversation fetches the details, puts
 * them in state.selectedMessage and draws them. Both share a counter of selections, by which an
 * answer that comes too late is dropped. If the details can't be had, the message already at hand
 * is drawn instead.
 */
import { wordsOf } from '../../../../pages/shared/api.ts';
import { parseStoredTime } from '../../../../shared/storedTime.ts';
import { formatDate } from '../desk/dates.ts';
import { copyOf, note, part, setText } from '../desk/page.ts';
import type { Loose } from '../desk/reading.ts';
import { API, request } from '../desk/request.ts';
import { state } from '../desk/state.ts';
import { type DeskMessage, isContact, messageKey, normalizeMessage, type ThreadEvent } from './deskMessage.ts';
import { entryOf, renderInbox } from './messageList.ts';
import { loadOverview } from './overview.ts';
import { prepareReply } from './replyForm.ts';

/** Counts the selections: an answer that comes after the next one is too late. */
let selections = 0;

export const pathOf = ({ sourceType, id }: DeskMessage) => `${API}/inbox/${encodeURIComponent(sourceType)}/${id}`;

export async function selectMessage(sourceType: string, id: number | string): Promise<void> {
  // Has to look as messageKey writes it, since the two are compared below.
  const key = `${sourceType}:${id}`;
  const entry = entryOf(key);
  // A message that isn't in the list changes nothing, not even the count.
  if (!entry) return;
  // Loads still under way become outdated here, also when the same message is chosen again.
  selections += 1;
  const shown = state.selectedMessage;
  const isNew = !shown || messageKey(shown) !== key;
  // When the open message is chosen again, its loaded details stay, and the shorter list entry
  // doesn't replace them.
  if (isNew) state.selectedMessage = entry;
  renderInbox();
  part('desk').classList.add('open');
  if (isNew) {
    renderThread(entry, true);
    part('thread').scrollTop = 0;
    part('backToMessages').scrollIntoView({ block: 'nearest' });
  }
  // A new message is opened with a scroll to the chosen event; the open one is only refreshed, and
  // the page stays where the reader left it.
  const conversation = isNew ? loadConversation(entry, openThread) : loadConversation(shown);
  await Promise.all([conversation, entry.isRead || markRead(entry)]);
}

/** Shows what was written before and after; when that can't be had, the message stands as it is. */
export async function loadConversation(shown: DeskMessage, show = renderThread): Promise<void> {
  // Remembered before the wait: if message A is selection 1 and B is selected meanwhile as 2, A's
  // answer finds 1 against 2 and is dropped.
  const selection = selections;
  const message = await fetchMessage(shown).catch((error) => {
    console.warn('[Admin Mail] Message detail unavailable:', wordsOf(error));
    return shown;
  });
  if (selection !== selections) return;
  state.selectedMessage = message;
  show(message);
}

async function fetchMessage(shown: DeskMessage): Promise<DeskMessage> {
  const answer = await request<Loose>(pathOf(shown));
  const message = (answer.message ?? answer.item ?? answer) as Loose;
  const { replies, thread } = answer;
  // The id and the source are those that were asked for, so the message keeps its key whatever the
  // answer calls them.
  return normalizeMessage({ ...message, replies, thread, id: shown.id, sourceType: shown.sourceType });
}

async function markRead(entry: DeskMessage): Promise<void> {
  await request(`${pathOf(entry)}/read`, { method: 'POST' }).catch(() => {
    if (isContact(entry)) return request(`/api/admin/contacts/${entry.id}/read`, { method: 'POST' }).catch(() => {});
  });
  // Looked up again, since the list may have been loaded anew during the request and hold another
  // object for this message.
  const now = entryOf(messageKey(entry));
  if (now) now.isRead = true;
  renderInbox();
  await loadOverview();
}

function renderThread(message: DeskMessage, isLoading = false): void {
  part('noThread').hidden = true;
  part('thread').hidden = false;
  setText('threadSource', isContact(message) ? 'Contact form' : 'Email inbox');
  setText('threadDate', formatDate(message.createdAt));
  setText('threadSubject', message.subject);
  setText('threadSender', message.senderName);
  setText('threadEmail', message.senderEmail);
  // Spreading splits by code points, so an emoji at the start isn't cut in half. An empty name
  // gives undefined.
  setText('threadFace', [...message.senderName][0]?.toUpperCase());
  // Runs at each drawing, but leaves the form's text alone as long as the message is the same.
  prepareReply(message);
  if (isLoading) part('timeline').replaceChildren(note('Loading conversation…'));
  else renderTimeline(message);
}

/** What was chosen may stand below the long mail that it answers. The first stands below its subject. */
function openThread(message: DeskMessage): void {
  renderThread(message);
  part('timeline').querySelector('[aria-current]:not(:first-child)')?.scrollIntoView({ block: 'nearest' });
}

export const renderTimeline = (message: DeskMessage) =>
  part('timeline').replaceChildren(...eventsOf(message).map(eventElement));

/** The whole conversation, oldest first. */
function eventsOf(message: DeskMessage): ThreadEvent[] {
  const { senderName: sender, body, createdAt, replies, threadIsComplete } = message;
  const itself = { isOutbound: false, sender, body, createdAt, isChosen: true };
  // A complete thread already holds the message itself. Otherwise it is added: two replies then
  // make three events. With no replies at all, the message stands alone.
  const events = threadIsComplete && replies.length > 0 ? replies : [itself, ...replies];
  // A time that can't be read counts as 0 and comes first. Equal times keep their order, and
  // toSorted leaves the message's own replies as they were.
  const time = ({ createdAt }: ThreadEvent) => parseStoredTime(createdAt) ?? 0;
  return events.toSorted((one, other) => time(one) - time(other));
}

function eventElement({ isOutbound, sender, body, createdAt, failure, isChosen }: ThreadEvent): HTMLElement {
  const element = copyOf('threadEvent', {
    sender: isOutbound ? 'Torva reply' : sender,
    date: formatDate(createdAt),
    body: body || 'No message body',
    failure: failure ? `Not sent: ${failure}` : '',
  });
  if (isChosen) element.ariaCurrent = 'true';
  element.classList.toggle('out', isOutbound);
  // Only undefined means that nothing failed; an empty failure still marks the event as unsent.
  element.classList.toggle('unsent', failure !== undefined);
  element.querySelector<HTMLElement>('.wrong')!.hidden = failure === undefined;
  return element;
}
