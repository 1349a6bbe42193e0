/*
 * Has the server read the senders' mailboxes and then reloads what the desk shows of them.
 * syncMail runs sync through turnedOff with the sync button, and sync moves the status line from
 * busy to ready or error while the helpers below word the toasts. A failure is shown here and
 * thrown on, so callers must catch it but needn't report it again.
 */
import type { MailSyncResult } from '../../../../shared/mail/inbox.ts';
import { part } from '../desk/page.ts';
import { firstPresent, type Loose } from '../desk/reading.ts';
import { API, request } from '../desk/request.ts';
import { state } from '../desk/state.ts';
import { setSystemStatus } from '../desk/status.ts';
import { showFailure, showToast, turnedOff } from '../desk/toast.ts';
import { loadInbox } from '../inbox/loadInbox.ts';
import { loadOverview } from '../inbox/overview.ts';
import { loadAccounts } from './senderList.ts';

/** Fetches new mail into the inbox, from one sender's mailbox or from all. */
export const syncMail = (accountId?: number | string): Promise<void> =>
  turnedOff(part<HTMLButtonElement>('syncMail'), () => sync(accountId));

async function sync(accountId?: number | string): Promise<void> {
  setSystemStatus('Syncing inboxes', 'busy');
  try {
    const body = accountId ? { accountId } : {};
    const answer = await request<Loose & Partial<MailSyncResult>>(`${API}/sync`, { method: 'POST', body });
    // An answer without `results` counts as one without failures.
    const failed = answer.results?.filter((result) => !result.ok) ?? [];
    if (failed.length === 0) showToast(`Mail sync complete. ${newMessages(answer)}`.trim());
    setSystemStatus('Mail system ready', 'ready');
    // Reloaded before any failure is told, because the other mailboxes may have brought mail.
    await Promise.all([loadInbox(), loadAccounts(), loadOverview()]);
    if (failed.length === 0) return;
    setSystemStatus('Sync failed', 'error');
    showToast([...failed.map(failureWords), newMessages(answer)].join(' '), 'error');
  } catch (error) {
    setSystemStatus('Sync failed', 'error');
    showFailure(error);
    throw error;
  }
}

function newMessages(answer: Loose): string {
  const count = firstPresent(answer, 'synced', 'imported', 'count');
  // Without a count the sentence is left out, and the trim in sync drops the space before it.
  if (count === undefined) return '';
  return count === 1 ? '1 new message.' : `${count} new messages.`;
}

/** One mailbox that fails doesn't keep the others from being read. */
function failureWords({ accountId, error }: { accountId: number; error: string }): string {
  const sender = state.accounts.find(({ id }) => id === accountId);
  return `${sender?.email ?? 'One inbox'} could not be synced: ${error}.`;
}
