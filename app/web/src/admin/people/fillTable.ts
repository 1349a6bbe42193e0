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
    else body.replaceChildren(...rows);
  } catch (error) {
    console.error(`The ${name} could not be loaded:`, error);
    say(`Failed to load ${name}`);
  }
}

function wholeRow(words: string, columns: number): HTMLElement {
  const row = document.createElement('tr');
  row.append(Object.assign(document.createElement('td'), { colSpan: columns, textContent: words }));
  return row;
}
