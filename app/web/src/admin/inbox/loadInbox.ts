/*
 * Loads the inbox into the shared state, tells in the masthead how that went, and has the list
 * drawn. When the full inbox can't be had, the contact messages alone are tried.
 */
import { wordsOf } from '../../../../pages/shared/api.ts';
import { type Loose, unwrapArray } from '../desk/reading.ts';
import { API, request } from '../desk/request.ts';
import { state } from '../desk/state.ts';
import { setSystemStatus } from '../desk/status.ts';
import { type DeskMessage, normalizeMessage } from './deskMessage.ts';
import { renderInbox, sayInList } from './messageList.ts';

export async function loadInbox(): Promise<boolean> {
  // Only an empty inbox shows this, so a reload leaves the rows in place until the answer comes.
  if (state.inbox.length === 0) sayInList('Loading the inbox…');
  try {
    state.inbox = await fetchInbox();
  } catch (error) {
    state.inbox = [];
    setSystemStatus('Inbox unavailable', 'error');
    sayInList(wordsOf(error), 'Check the mail service configuration.');
    return false;
  }
  // Outside the `try`, so that an error in drawing isn't reported as a mail failure.
  renderInbox();
  return true;
}

/**
 * When both requests fail, the first failure is thrown: it tells why the inbox itself is missing.
 */
async function fetchInbox(): Promise<DeskMessage[]> {
  try {
    const answer = await request(`${API}/inbox`);
    setSystemStatus('Mail system ready', 'ready');
    return unwrapArray(answer, ['items', 'messages', 'inbox', 'results']).map(normalizeMessage);
  } catch (failure) {
    // what people wrote on the website can be read also while mail can't
    const { contacts } = await request<{ contacts: Loose[] }>('/api/admin/contacts').catch(() =>
      Promise.reject(failure),
    );
    setSystemStatus('Contact inbox ready', 'ready');
    return contacts.map(normalizeMessage);
  }
}
