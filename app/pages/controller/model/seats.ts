type Seats = readonly (string | null)[];

/**
 * Lines of an output's list: a graphic keeps its line until it goes, and a free line is taken by the next. What is still
 * to come only gets a line that nothing on air needs.
 */
export function seat(before: Seats, onAir: readonly string[], coming: readonly string[], lines: number): Seats {
  const seats = before.map((key) => (key && (onAir.includes(key) || coming.includes(key)) ? key : null));
  while (seats.length > lines && seats.at(-1) === null) seats.pop();
  while (seats.length < lines) seats.push(null);
  for (const key of onAir) {
    if (seats.includes(key)) continue;
    const free = seats.indexOf(null);
    const given = free < 0 ? seats.findLastIndex((other) => !onAir.includes(other!)) : free;
    seats[given < 0 ? seats.length : given] = key;
  }
  for (const key of coming) {
    const free = seats.indexOf(null);
    if (free >= 0 && !seats.includes(key)) seats[free] = key;
  }
  return seats;
}
