/*
 * Adds and edits senders in one dialog. Opening it fills the form and remembers whom it is for,
 * which decides which passwords are required and whether submitting updates or creates. After
 * saving, the dialog closes and the accounts and counts are loaded again.
 */
import type { SenderEntry } from '../../../../shared/mail/senders.ts';
import { closeDialog, openDialog } from '../desk/dialogs.ts';
import { part, setText } from '../desk/page.ts';
import { API, request } from '../desk/request.ts';
import { showToast, working } from '../desk/toast.ts';
import { loadOverview } from '../inbox/overview.ts';
import type { DeskSender } from './deskSender.ts';
import { loadAccounts, returnToCard } from './senderList.ts';

/**
 * Each name is both a control in the form and a property of DeskSender, so filling the form is a
 * plain loop. A name added here needs both.
 */
const TEXTS = [
  'displayName',
  'email',
  'replyTo',
  'smtpHost',
  'smtpPort',
  'smtpUser',
  'imapHost',
  'imapPort',
  'imapUser',
] as const;
const BOXES = ['isDefault', 'smtpSecure', 'imapSecure'] as const;
type Field = (typeof TEXTS)[number] | (typeof BOXES)[number] | 'smtpPassword' | 'imapPassword';

const form = () => part<HTMLFormElement>('senderForm');
const field = (name: Field) => form().elements.namedItem(name) as HTMLInputElement;

/** The sender whose form is open; none while a new one is written. */
let edited: DeskSender | undefined;

export function openSenderForm(sender?: DeskSender): void {
  edited = sender;
  // Clears what the last sender left, typed passwords included, before anything is filled in.
  form().reset();
  setText('senderTitle', sender ? 'Edit sender.' : 'Add sender.');
  if (sender) {
    for (const name of TEXTS) field(name).value = String(sender[name]);
    for (const name of BOXES) field(name).checked = sender[name];
  }
  // Follows the filling because it reads the IMAP host, and a value set by code fires no input
  // event.
  syncSenderPasswordRequirements();
  openDialog('senderDialog');
}

/** A stored password is never sent back here, and stays when nothing is typed. */
function syncSenderPasswordRequirements(): void {
  field('smtpPassword').required = !edited?.hasSmtpPassword;
  // With an IMAP host and no stored password one must be typed; once the host is emptied, it no
  // longer is.
  field('imapPassword').required = field('imapHost').value.trim() !== '' && !edited?.hasImapPassword;
}

async function submitSender(event: SubmitEvent): Promise<void> {
  event.preventDefault();
  // Kept apart, since edited changes when the form is opened for somebody else during the wait.
  const sender = edited;
  await working(event.submitter!, async () => {
    if (sender) await request(`${API}/accounts/${sender.id}`, { method: 'PUT', body: senderBody() });
    else await request(`${API}/accounts`, { method: 'POST', body: senderBody() });
    closeDialog('senderDialog');
    showToast(sender ? 'Sender updated.' : 'Sender added. Test the connection before sending.');
    await Promise.all([loadAccounts(), loadOverview()]);
    // Comes after the loading, when the new cards stand. For an added sender there is no card to
    // go back to.
    if (sender) returnToCard(sender.id, 'edit');
  });
}

function senderBody(): SenderEntry {
  const text = (name: Field) => field(name).value.trim();
  const isTicked = (name: Field) => field(name).checked;
  // Passwords aren't trimmed, as blanks may belong to them.
  const [smtpPassword, imapPassword] = [field('smtpPassword').value, field('imapPassword').value];
  // Saving always enables the sender, which is how a disabled one comes back. An IMAP port that is
  // empty or no number becomes 993. An empty password is left out entirely, so that the stored one
  // isn't overwritten.
  return {
    name: text('displayName'),
    displayName: text('displayName'),
    email: text('email'),
    replyTo: text('replyTo') || null,
    isDefault: isTicked('isDefault'),
    isEnabled: true,
    smtpHost: text('smtpHost'),
    smtpPort: Number(text('smtpPort')),
    smtpSecure: isTicked('smtpSecure'),
    smtpUser: text('smtpUser'),
    imapHost: text('imapHost') || null,
    imapPort: Number(text('imapPort')) || 993,
    imapSecure: isTicked('imapSecure'),
    imapUser: text('imapUser') || null,
    ...(smtpPassword && { smtpPassword }),
    ...(imapPassword && { imapPassword }),
  };
}

export function bindSenderForm(): void {
  // Wrapped, so that the click event isn't taken for a sender to edit.
  part('addSender').addEventListener('click', () => openSenderForm());
  field('imapHost').addEventListener('input', syncSenderPasswordRequirements);
  form().addEventListener('submit', submitSender);
}
