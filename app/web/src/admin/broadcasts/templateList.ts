import { wordsOf } from '../../../../pages/shared/api.ts';
import { fillList } from '../../scripts/teams/fillList.ts';
import { formatRelativeDate } from '../desk/dates.ts';
import { note, part } from '../desk/page.ts';
import { unwrapArray } from '../desk/reading.ts';
import { API, request } from '../desk/request.ts';
import { state } from '../desk/state.ts';
import { normalizeTemplate } from './records.ts';

export async function loadTemplates(): Promise<boolean> {
  try {
    const answer = await request(`${API}/templates`);
    state.templates = unwrapArray(answer, ['templates', 'items', 'results']).map(normalizeTemplate);
    renderTemplates();
    return true;
  } catch (error) {
    state.templates = [];
    renderTemplates(wordsOf(error));
    return false;
  }
}

function renderTemplates(error?: string): void {
  const cards = state.templates.map(({ id, name, subject, updatedAt }) => ({
    id,
    marks: { templateId: String(id) },
    texts: { name, subject: subject || 'No default subject', age: formatRelativeDate(updatedAt) },
  }));
  fillList('templateGrid', 'templateCard', cards);
  if (cards.length > 0) return;
  part('templateGrid').append(
    error ? note(error) : note('No templates yet.', 'Save the current broadcast or create a source template.'),
  );
}
