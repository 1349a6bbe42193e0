/*
 * Loads the senders and draws everything that depends on them: the count, both select boxes, the
 * inbox summary and the cards. The accounts are put in the shared state first, and the other parts
 * are drawn from it or from the same list. Because the cards are replaced each time, returnToCard
 * can bring the focus back to where it was.
 */
import { formatDate } from '../desk/dates.ts';
import { loadList } from '../desk/loadList.ts';
import { copyOf, note, part, setText } from '../desk/page.ts';
import type { Loose } from '../desk/reading.ts';
import { state } from '../desk/state.ts';
import { proposeSender } from '../inbox/replyForm.ts';
import { type DeskSender, isReady, normalizeAccount } from './deskSender.ts';
import { renderAccountSelect } from './senderSelect.ts';

export const loadAccounts = () => loadList('accounts', ['accounts', 'senders', 'items'], renderAccounts);

function renderAccounts(entries: Loose[], error?: string): void {
  const accounts = entries.map(normalizeAccount);
  // Must come before the selects and proposeSender, which read the senders from the state.
  state.accounts = accounts;
  setText('activeSenders', accounts.filter(({ isActive }) => isActive).length);
  for (const select of ['campaignSender', 'replySender']) renderAccountSelect(select, 'Choose sender');
  // Needs the new options. It picks the sender for the open message again, unless somebody has
  // chosen one.
  proposeSender();
  setText('inboxSummary', inboxSummary(accounts.filter(({ imapHost }) => imapHost).length));
  part('senderGrid').replaceChildren(...(error ? [note(error)] : cardsOf(accounts)));
}

/** Whoever pressed a key finds it again on the new card, or the first one that can be pressed. */
export function returnToCard(senderId: number, action: string): void {
  // When a focused button is removed, the focus falls to the body. If it is anywhere else,
  // somebody has moved on or a dialog has it, and it stays there.
  if (document.activeElement !== document.body) return;
  const keys = [...part('senderGrid').querySelectorAll<HTMLElement>(`[data-sender-id="${senderId}"] button:enabled`)];
  // After disabling, the same key is there but can't be pressed, so it isn't among these and the
  // first enabled one is taken.
  const same = keys.find(({ dataset }) => dataset.senderAction === action);
  (same ?? keys[0])?.focus({ preventScroll: true });
}

function inboxSummary(connected: number): string {
  if (connected === 0) return 'No incoming inbox connected';
  return connected === 1 ? '1 inbox connected' : `${connected} inboxes connected`;
}

function cardsOf(accounts: DeskSender[]): HTMLElement[] {
  if (accounts.length > 0) return accounts.map(senderCard);
  return [note('No senders yet.', 'Add an SMTP account to send replies and broadcasts.')];
}

function senderCard(sender: DeskSender): HTMLElement {
  const { id, isActive, isDefault, microsoft, imapHost, lastSyncError } = sender;
  const card = copyOf('senderCard', {
    status: isActive ? sender.status : 'disabled',
    name: sender.displayName,
    email: sender.email,
    smtp: sender.smtpHost || 'Not configured',
    imap: imapHost || 'Not connected',
    synced: formatDate(sender.lastSyncAt),
    failure: lastSyncError,
  });
  const find = <Kind extends HTMLElement>(selector: string) => card.querySelector<Kind>(selector)!;
  const key = (action: string) => find<HTMLButtonElement>(`[data-sender-action=${action}]`);
  // handleSenderAction finds the sender by this, and returnToCard finds the card.
  card.dataset.senderId = String(id);
  card.classList.toggle('rest', !isActive);
  // An active sender whose status is "configured" still waits; with "ready" it is good.
  find('[data-text=status]').classList.add(isReady(sender) ? 'good' : 'wait');
  find('[data-text=failure]').hidden = !lastSyncError;
  find('.default').hidden = !isDefault;
  find('.microsoft').hidden = !microsoft;
  key('edit').hidden = microsoft;
  // Saving the form enables a disabled sender, and the key says so beforehand.
  key('edit').textContent = isActive ? 'Edit' : 'Enable & edit';
  // Syncing reads incoming mail, so it needs an IMAP host as well as an active sender; testing and
  // disabling need only the latter.
  key('sync').disabled = !isActive || !imapHost;
  for (const action of ['test', 'delete']) key(action).disabled = !isActive;
  return card;
}
