interface Table {
  /** As in "usersBody" and "Failed to load users". */
  name: string;
  columns: number;
  /** What an empty table says. */
  empty?: string;
}

/** Fills one of the page's tables, if the page has it. In its place it says that nothing is there, or can't be read. */
export async function fillTable({ name, columns, empty }: Table, read: () => Promise<HTMLElement[]>): Promise<void> {
  const body = document.getElementById(`${name}Body`);
  if (!body) return;
  const say = (words: string) => body.replaceChildren(wholeRow(words, columns));
  try {
    const rows = await read();
    if (empty && !rows.length) say(empty);
    else replaceRows(body as HTMLTableSectionElement, rows);
  } catch (error) {
    console.error(`The ${name} could not be loaded:`, error);
    say(`Failed to load ${name}`);
  }
}

/** The focus stays in its place, also when the row there was removed. */
function replaceRows(body: HTMLTableSectionElement, rows: HTMLElement[]): void {
  const place = [...body.rows].findIndex((row) => row.contains(document.activeElement));
  body.replaceChildren(...rows);
  if (place >= 0) rows[Math.min(place, rows.length - 1)]?.querySelector('button')?.focus({ preventScroll: true });
}

function wholeRow(words: string, columns: number): HTMLElement {
  const row = document.createElement('tr');
  row.append(Object.assign(document.createElement('td'), { colSpan: columns, textContent: words }));
  return row;
}
