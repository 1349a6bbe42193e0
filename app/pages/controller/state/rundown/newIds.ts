/** Rows that came back after they were deleted have new ids. */
const newIds = new Map<number, number>();

export const renew = (old: number, id: number) => newIds.set(old, id);
export const idNow = (id: number): number => (newIds.has(id) ? idNow(newIds.get(id)!) : id);
