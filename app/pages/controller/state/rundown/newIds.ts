/** Rows that came back after they were deleted have new ids, and those that the server has named since they were added. */
const newIds = new Map<number, number>();

export const renew = (old: number, id: number) => newIds.set(old, id);
export const idNow = (id: number): number => (newIds.has(id) ? idNow(newIds.get(id)!) : id);

/** What a row was called at first; it is the same row. */
export function firstId(id: number): number {
  const [before] = [...newIds].find(([, now]) => now === id) ?? [];
  return before === undefined ? id : firstId(before);
}

export const keyNow = (key: string) => (newIds.has(Number(key)) ? String(idNow(Number(key))) : key);
