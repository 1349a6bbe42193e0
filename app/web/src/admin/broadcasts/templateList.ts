/*
 * Loads the templates into the shared state and draws a card for each. Whoever awaits the loading
 * finds the new entries in the state afterwards.
 */
import { fillList } from '../../scripts/fillList.ts';
import { formatRelativeDate } from '../desk/dates.ts';
import { loadList } from '../desk/loadList.ts';
import { note, part } from '../desk/page.ts';
import type { Loose } from '../desk/reading.ts';
import { state } from '../desk/state.ts';
import { normalizeTemplate } from './records.ts';

export const loadTemplates = () => loadList('templates', ['templates', 'items', 'results'], renderTemplates);

function renderTemplates(entries: Loose[], error?: string): void {
  state.templates = entries.map(normalizeTemplate);
  // The id stands in the markup as text, and a click on the card finds the template again by it.
  const cards = state.templates.map(({ id, name, subject, updatedAt }) => ({
    id,
    marks: { templateId: String(id) },
    texts: { name, subject: subject || 'No default subject', age: formatRelativeDate(updatedAt) },
  }));
  fillList('templateGrid', 'templateCard', cards);
  if (cards.length > 0) return;
  // A failed load comes as an empty list with its reason, which then stands in place of the
  // invitation.
  part('templateGrid').append(
    error ? note(error) : note('No templates yet.', 'Save the current broadcast or create a source template.'),
  );
}
