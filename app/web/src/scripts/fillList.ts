import { copyOf, part, write } from './page.ts';

interface Row {
  /** The row's keys find on it whom or what they are about. */
  id: number;
  texts: Record<string, string>;
  /** What else clicks and styles find on it. */
  marks?: Record<string, string>;
  /** Hidden keys are for others. */
  hasKeys?: boolean;
}

/** Fills a list with copies of one of the page's templates. A row that stays keeps the focus. */
export function fillList(name: string, template: string, rows: Row[]): void {
  const list = part(name);
  const focused = document.activeElement as HTMLElement;
  list.replaceChildren(
    ...rows.map((row) => filled(list.querySelector<HTMLElement>(`[data-id="${row.id}"]`) ?? copyOf(template), row)),
  );
  focused.focus({ preventScroll: true });
}

function filled(row: HTMLElement, { id, texts, marks, hasKeys = true }: Row): HTMLElement {
  Object.assign(row.dataset, { id: String(id), ...marks });
  write(row, texts);
  for (const key of row.querySelectorAll('button')) key.hidden = !hasKeys;
  return row;
}
