/** Lines of an output's list: a graphic keeps its line until it goes, and a free line is taken by the next. */
export function seat(before: readonly (string | null)[], present: readonly string[], least: number): (string | null)[] {
  const seats: (string | null)[] = before.map((key) => (key && present.includes(key) ? key : null));
  for (const key of present) {
    if (seats.includes(key)) continue;
    const free = seats.indexOf(null);
    if (free < 0) seats.push(key);
    else seats[free] = key;
  }
  while (seats.length > least && seats.at(-1) === null) seats.pop();
  while (seats.length < least) seats.push(null);
  return seats;
}
