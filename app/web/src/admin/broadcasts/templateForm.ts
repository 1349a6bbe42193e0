/*
 * Fills, opens and submits the dialog in which a broadcast template is written. Opening remembers
 * which stored template is being edited, and submitting reads that to choose between replacing it
 * with PUT and creating one with POST. The list of templates is loaded again after each save, so
 * that the cards show what the server has.
 */
import type { TemplateEntry } from '../../../../shared/mail/broadcasts.ts';
import { closeDialog, openDialog } from '../desk/dialogs.ts';
import { part, setText } from '../desk/page.ts';
import { API, request } from '../desk/request.ts';
import { state } from '../desk/state.ts';
import { showToast, working } from '../desk/toast.ts';
import { textPartOf } from './emailHtml.ts';
import { markKept } from './kept.ts';
import type { DeskTemplate } from './records.ts';
import { loadTemplates } from './templateList.ts';

const form = () => part<HTMLFormElement>('templateForm');
const field = (name: 'name' | 'subject' | 'html') => form().elements.namedItem(name) as HTMLInputElement;

/** The template whose form is open; none while a new one is written. */
let edited: DeskTemplate | undefined;

export function openTemplateForm({ name, subject, html }: Omit<TemplateEntry, 'text'>, template?: DeskTemplate): void {
  edited = template;
  form().reset();
  setText('templateTitle', template ? 'Edit template.' : 'Save template.');
  field('name').value = name ?? '';
  field('subject').value = subject ?? '';
  field('html').value = html ?? '';
  openDialog('templateDialog');
  field('name').focus();
}

const CHANGED = 'Somebody has changed this template since you opened it. Replace that?';

/**
 * Loading replaces the list in the state, while the argument is still the entry from before: the
 * two can be compared. An entry that is no longer listed counts as unchanged.
 */
async function isChangedSince({ id, name, subject, html }: DeskTemplate): Promise<boolean> {
  await loadTemplates();
  const now = state.templates.find((template) => template.id === id);
  return now !== undefined && (now.name !== name || now.subject !== subject || now.html !== html);
}

export async function submitTemplate(event: SubmitEvent): Promise<void> {
  event.preventDefault();
  // Held here because `edited` may name another template by the time the requests are answered.
  const template = edited;
  const html = field('html').value;
  const body: TemplateEntry = {
    name: field('name').value.trim(),
    subject: field('subject').value.trim(),
    html,
    text: textPartOf(html),
  };
  await working(event.submitter!, async () => {
    if (template && (await isChangedSince(template)) && !confirm(CHANGED)) return;
    const answer = await request<{ template?: { id?: number } }>(
      template ? `${API}/templates/${template.id}` : `${API}/templates`,
      { method: template ? 'PUT' : 'POST', body },
    );
    // With an e-mail made of blocks `customHtml` is undefined and equals no text, so only a source
    // that was saved exactly as it stands counts as kept.
    if (html === state.customHtml) markKept({ source: html });
    closeDialog('templateDialog');
    showToast(template ? 'Template updated.' : 'Template saved.');
    await loadTemplates();
    // An answer without an id leaves the active template as it was.
    state.activeTemplateId = answer.template?.id ?? state.activeTemplateId;
  });
}
