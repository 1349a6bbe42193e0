/** Reads a long list a page at a time, each a query of its own that goes on after the last row of the one before. */
export function* pagesOf<Place, Row extends Place>(pageAfter: (last: Place) => Row[], start: Place): Iterable<Row[]> {
  for (let page = pageAfter(start); page.length > 0; page = pageAfter(page.at(-1)!)) yield page;
}

/** After which row of a list by date the next page begins. */
export interface Place {
  date: string;
  id: number;
}
