type Seats = readonly (string | null)[];

/** Lines of an output's list: a graphic on air keeps its line until it or the line goes, and a free one is taken by the next. */
export function seat(before: Seats, onAir: readonly string[], lines: number): Seats {
  const seats = before.slice(0, lines).map((key) => (key && onAir.includes(key) ? key : null));
  while (seats.length < lines) seats.push(null);
  for (const key of onAir) {
    if (seats.includes(key)) continue;
    const free = seats.indexOf(null);
    seats[free < 0 ? seats.length : free] = key;
  }
  return seats;
}

/** What is still to come stands below what is on air, in lines that nothing there needs. */
export function withComing(seats: Seats, coming: readonly string[]): Seats {
  const first = seats.findLastIndex((key) => key !== null) + 1;
  return seats.map((key, line) => key ?? coming[line - first] ?? null);
}
