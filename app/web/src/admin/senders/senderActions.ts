/*
 * Carries out what is pressed on a sender's card: edit, disable, test or sync. The card names the
 * sender and the button names the action; both are looked up, the action is awaited, and then the
 * focus is given back, since loading the accounts again replaces the cards.
 */
import { API, request } from '../desk/request.ts';
import { state } from '../desk/state.ts';
import { showToast, working } from '../desk/toast.ts';
import { loadOverview } from '../inbox/overview.ts';
import type { DeskSender } from './deskSender.ts';
import { openSenderForm } from './senderForm.ts';
import { loadAccounts, returnToCard } from './senderList.ts';
import { syncMail } from './syncMail.ts';

/**
 * The names are the values of data-sender-action on the buttons. Disabling calls working itself,
 * because it asks first and the button shouldn't be at work during the question.
 */
const ACTIONS: Record<string, (sender: DeskSender, button: HTMLElement) => unknown> = {
  edit: openSenderForm,
  delete: disable,
  test: (sender, button) => working(button, () => test(sender)),
  sync: ({ id }, button) => working(button, () => syncMail(id)),
};

/** What the keys of a sender's card do. */
export async function handleSenderAction(button: HTMLElement): Promise<void> {
  const { senderId } = button.closest<HTMLElement>('[data-sender-id]')!.dataset;
  // Data attributes are strings, so the id is compared as one.
  const sender = state.accounts.find(({ id }) => String(id) === senderId);
  if (!sender) return;
  const action = button.dataset.senderAction!;
  await ACTIONS[action]!(sender, button);
  returnToCard(sender.id, action);
}

async function test({ id, email }: DeskSender): Promise<void> {
  await request(`${API}/accounts/${id}/test`, { method: 'POST' });
  showToast(`${email} passed the connection test.`);
  // The cards are drawn anew to show the status after the test.
  await loadAccounts();
}

async function disable({ id, email }: DeskSender, button: HTMLElement): Promise<void> {
  if (!confirm(`Disable ${email} for replies and broadcasts?`)) return;
  await working(button, async () => {
    await request(`${API}/accounts/${id}`, { method: 'DELETE' });
    showToast('Sender disabled. You can enable it again by editing the account.');
    await Promise.all([loadAccounts(), loadOverview()]);
  });
}
