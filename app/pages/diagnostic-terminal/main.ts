/*
 * Shows the diagnostic entries that the desktop shell hands over, as a list that can be filtered,
 * copied and cleared. Entries are kept twice, as data for copying and as list items for reading,
 * and both are cut to the same length. The listener is in place before the stored entries are
 * asked for, and what arrives in between is held back until they are there.
 */
import './terminal.css';
import type { DiagnosticEntry } from '../../shared/diagnostics.ts';
import { desktop } from '../shared/desktop.ts';

const MAX_ENTRIES = 300;
const shell = desktop!;
const list = document.querySelector('ol')!;
const button = (id: string) => document.querySelector<HTMLButtonElement>(`#${id}`)!;
let entries: DiagnosticEntry[] = [];

const time = (entry: DiagnosticEntry) => new Date(entry.timestamp).toLocaleTimeString('en-GB');

function element(tag: string, name: string, ...content: (string | Node)[]): HTMLElement {
  const made = document.createElement(tag);
  made.className = name;
  made.append(...content);
  return made;
}

function lineOf(entry: DiagnosticEntry): HTMLElement {
  const { level, area, code, title, message, suggestion, details } = entry;
  const line = element('li', level, element('time', '', time(entry)), element('span', 'title', title));
  line.append(element('span', 'area', [area, code].filter(Boolean).join(' · ')));
  if (message) line.append(element('span', '', message));
  if (suggestion) line.append(element('span', 'suggestion', suggestion));
  if (details) {
    const text = element('pre', '', JSON.stringify(details, null, 2));
    line.append(element('details', '', element('summary', '', 'Details'), text));
  }
  return line;
}

/** Whoever reads further up keeps the place. */
function add(...added: DiagnosticEntry[]): void {
  // Measured before anything is added, since new lines make the list higher. With 1000 high, 400
  // visible and scrolled to 570, 30 remain and the list follows; at 560 it is 40 and stays put.
  const atEnd = list.scrollHeight - list.scrollTop - list.clientHeight < 40;
  entries = [...entries, ...added].slice(-MAX_ENTRIES);
  list.append(...added.map(lineOf));
  while (list.children.length > MAX_ENTRIES) list.firstElementChild!.remove();
  if (atEnd) list.scrollTop = list.scrollHeight;
}

function asText(entry: DiagnosticEntry): string {
  const { timestamp, level, area, code, title, message, suggestion, details } = entry;
  const head = `${timestamp} ${level.toUpperCase()} ${[area, code, title].filter(Boolean).join(' | ')}`;
  return [head, message, suggestion, details && JSON.stringify(details)].filter(Boolean).join('\n  ');
}

const onlyProblems = button('problems');
onlyProblems.addEventListener('click', () => {
  onlyProblems.setAttribute('aria-pressed', String(list.classList.toggle('problems')));
});
button('copy').addEventListener('click', () => void shell.copyText(entries.map(asText).join('\n\n')));
button('clear').addEventListener('click', () => void shell.clearDiagnosticEntries());

shell.onDiagnosticEntriesCleared(() => {
  entries = [];
  list.replaceChildren();
});
/**
 * Entries that arrive while the stored ones are being fetched; shown at once, they would stand
 * above older ones.
 */
const early: DiagnosticEntry[] = [];
let loaded = false;
shell.onDiagnosticEntry((entry) => (loaded ? add(entry) : early.push(entry)));
const stored = await shell.getDiagnosticEntries();
loaded = true;
// An entry can be both stored and received early, so the id decides, and it is listed once.
add(...stored, ...early.filter(({ id }) => !stored.some((known) => known.id === id)));
