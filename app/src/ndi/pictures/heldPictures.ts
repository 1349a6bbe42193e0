interface Held {
  holders: number;
  giveBack: () => void;
}

const held = new WeakMap<Buffer, Held>();

/**
 * A full picture is 8 MB, and taking them anew fifty times a second keeps the main loop busy with collecting. So each
 * is counted by those who use it, and the last one gives its memory back for a later picture.
 */
export function lend(picture: Buffer, giveBack: () => void): void {
  held.set(picture, { holders: 1, giveBack });
}

/** For everybody who reads a picture later than in the moment it is handed over. */
export function hold(picture: Buffer): void {
  const known = held.get(picture);
  if (known) known.holders += 1;
}

export function letGo(picture: Buffer): void {
  const known = held.get(picture);
  if (!known) return;
  known.holders -= 1;
  if (known.holders > 0) return;
  held.delete(picture);
  known.giveBack();
}
