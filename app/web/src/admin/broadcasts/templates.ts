/*
 * Connects the template buttons and the keys on the cards with what they do: open the form, put a
 * template into the broadcast builder, or delete it. A click on a card leads through the action's
 * name in the markup to a handler, which gets the template from the shared state and the key that
 * was pressed.
 */
import type { Click } from '../desk/clicks.ts';
import { part } from '../desk/page.ts';
import { API, request } from '../desk/request.ts';
import { state } from '../desk/state.ts';
import { showToast, working } from '../desk/toast.ts';
import { activateView } from '../desk/views.ts';
import { field } from './campaignForm.ts';
import { renderBlocks } from './canvas.ts';
import { generateEmailHtml, getCampaignHtml } from './emailHtml.ts';
import { markKept, mayReplace } from './kept.ts';
import type { DeskTemplate } from './records.ts';
import { setBuilderView } from './stage.ts';
import { openTemplateForm, submitTemplate } from './templateForm.ts';
import { loadTemplates } from './templateList.ts';

export { loadTemplates };

const ACTIONS: Record<string, (template: DeskTemplate, key: HTMLElement) => unknown> = {
  use: useTemplate,
  // Given twice: first as the values to fill in, then as the record to replace. Without the second
  // the form would save a new template.
  edit: (template) => openTemplateForm(template, template),
  delete: deleteTemplate,
};

export const TEMPLATE_CLICKS: Click[] = [['data-template-action', handleTemplateAction]];

export function bindTemplates(): void {
  part('newTemplate').addEventListener('click', () => openTemplateForm({ html: generateEmailHtml() }));
  part('saveAsTemplate').addEventListener('click', () => {
    openTemplateForm({ subject: field('subject').value, html: getCampaignHtml() });
  });
  part('templateForm').addEventListener('submit', submitTemplate);
}

function handleTemplateAction(key: HTMLElement): void {
  const { templateId } = key.closest<HTMLElement>('[data-template-id]')!.dataset;
  const template = state.templates.find(({ id }) => String(id) === templateId);
  // A card whose template has left the state does nothing.
  if (template) ACTIONS[key.dataset.templateAction!]!(template, key);
}

/** Puts the template into the builder, as source. */
function useTemplate({ id, name, subject, html }: DeskTemplate): void {
  // Asked before anything is changed, so a no leaves the builder as it is.
  if (!mayReplace(['subject', 'source'])) return;
  markKept({ subject, source: html });
  state.customHtml = html;
  state.activeTemplateId = id;
  field('subject').value = subject;
  renderBlocks();
  activateView('broadcasts');
  setBuilderView('preview');
  showToast(`${name} loaded into the broadcast builder.`);
}

async function deleteTemplate({ id, name }: DeskTemplate, key: HTMLElement): Promise<void> {
  if (!confirm(`Delete the template “${name}”?`)) return;
  await working(key, async () => {
    // A refused request throws, so the success message and the reload are skipped and `working`
    // shows the reason.
    await request(`${API}/templates/${id}`, { method: 'DELETE' });
    showToast('Template deleted.');
    await loadTemplates();
  });
}
