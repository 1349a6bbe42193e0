/** A page that came over an open network has no `randomUUID`. */
export const uniqueId = (kind: string) =>
  crypto.randomUUID?.() ?? `${kind}-${Date.now()}-${Math.random().toString(16).slice(2)}`;
