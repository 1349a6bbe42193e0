import { parseStoredTime } from '../../../../shared/storedTime.ts';
import { part } from '../workspace/page.ts';
import type { TeamRole } from './types.ts';

/** A copy of one of the page's templates with these texts in it. Its keys find the id of what it shows on it. */
export function row(template: string, id: number, texts: Record<string, string>): HTMLElement {
  const copy = part<HTMLTemplateElement>(template).content.firstElementChild!.cloneNode(true) as HTMLElement;
  copy.dataset.id = String(id);
  for (const [name, text] of Object.entries(texts)) copy.querySelector(`[data-text=${name}]`)!.textContent = text;
  return copy;
}

export const roleName = (role: TeamRole) => role.charAt(0).toUpperCase() + role.slice(1);

export const dateOf = (stored: string) => new Date(parseStoredTime(stored) ?? Number.NaN).toLocaleDateString();
