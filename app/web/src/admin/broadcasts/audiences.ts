import { part } from '../desk/page.ts';
import type { Loose } from '../desk/reading.ts';
import { API, request } from '../desk/request.ts';
import { updateSignalChain } from '../desk/signalChain.ts';
import { state } from '../desk/state.ts';
import { field } from './campaignForm.ts';
import { type DeskAudience, normalizeAudience } from './records.ts';

const ALL_USERS: DeskAudience = { id: 'all_users', label: 'All registered users' };
const MANUAL: DeskAudience = { id: 'manual', label: 'Manual recipients' };
/** The audiences whose addresses are typed here. */
const MANUAL_AUDIENCES = ['manual', 'custom', 'recipients'];

const isManual = ({ id }: Pick<DeskAudience, 'id'>) => MANUAL_AUDIENCES.includes(id);
const audience = () => field<HTMLSelectElement>('audience');

export const isManualAudience = () => isManual({ id: audience().value });

export async function loadAudiences(): Promise<boolean> {
  try {
    state.audiences = audiencesIn(await request(`${API}/audiences`));
    return true;
  } catch {
    state.audiences = [ALL_USERS, MANUAL];
    return false;
  } finally {
    renderAudiences();
  }
}

/** A list, or a record of counts or audiences by their keys. */
function audiencesIn(answer: Loose | Loose[]): DeskAudience[] {
  const found = Array.isArray(answer) ? answer : ((answer.audiences ?? answer) as Loose | Loose[]);
  if (Array.isArray(found)) return found.map((entry) => normalizeAudience(entry));
  return Object.entries(found).flatMap(([key, entry]) => {
    if (typeof entry === 'number') return { ...normalizeAudience(key), count: entry };
    return entry && typeof entry === 'object' ? normalizeAudience(entry as Loose, key) : [];
  });
}

function renderAudiences(): void {
  const { value } = audience();
  const known = state.audiences.length > 0 ? state.audiences : [ALL_USERS];
  const offered = known.some(isManual) ? known : [...known, MANUAL];
  audience().replaceChildren(
    ...offered.map(({ id, label, count }) => new Option(count === undefined ? label : `${label} (${count})`, id)),
  );
  if (offered.some(({ id }) => id === value)) audience().value = value;
  updateManualRecipients();
}

/** Asks for addresses where the audience has none of its own. */
export function updateManualRecipients(): void {
  part('manualRecipients').hidden = !isManualAudience();
  field('recipients').required = isManualAudience();
  updateSignalChain();
}

/** Each address once; mail programs and spreadsheets copy names along, and signs around both. */
export function parseRecipients(): string[] {
  const typed = field('recipients').value.split(/[\s,;<>"]+/);
  return [...new Set(typed.filter((word) => word.includes('@')))];
}

/** An audience as it is offered here. */
export const audienceName = (id: string) => state.audiences.find((known) => known.id === id)?.label ?? id;

/** The audience in words, with its size. */
export function audienceDisplay(): string {
  if (!isManualAudience()) return audience().selectedOptions[0]?.text ?? audience().value;
  const { length } = parseRecipients();
  return length === 1 ? '1 manual recipient' : `${length} manual recipients`;
}
