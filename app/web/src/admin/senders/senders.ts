/*
 * Ties the sender controls of the admin desk to their handlers and tells how a trip to Microsoft
 * ended. SENDER_CLICKS is only a pairing of attribute and handler, whereas bindSenders attaches
 * its listeners itself and then reads the `outlook` query parameter once.
 */
import type { Click } from '../desk/clicks.ts';
import { part } from '../desk/page.ts';
import { handleSenderAction } from './senderActions.ts';
import { bindSenderForm } from './senderForm.ts';
import { syncMail } from './syncMail.ts';

export const SENDER_CLICKS: Click[] = [['data-sender-action', handleSenderAction]];

/** How a sign-in at Microsoft ended, which leads back here. */
const OUTLOOK_NOTICES: Record<string, string> = {
  connected: 'Outlook sender connected. Torva cannot read this inbox.',
  invalid: 'Outlook authorization expired or was invalid. Start again from Connect Outlook.',
  cancelled: 'Outlook authorization was cancelled. No sender was changed.',
  failed:
    'Outlook could not verify the sender. Check the Microsoft account, app registration, and whether this address is already saved as a password-based sender.',
};

export function bindSenders(): void {
  // It has told of its failure by itself.
  part('syncMail').addEventListener('click', () => syncMail().catch(() => {}));
  bindSenderForm();
  const outcome = new URLSearchParams(location.search).get('outlook') ?? '';
  // Own keys only: `?outlook=toString` would otherwise find an inherited function and show it as
  // the notice.
  if (!Object.hasOwn(OUTLOOK_NOTICES, outcome)) return;
  part('outlookNotice').textContent = OUTLOOK_NOTICES[outcome]!;
  part('outlookNotice').hidden = false;
}
