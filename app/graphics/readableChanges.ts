import { inTime } from './inTime.ts';

/** Viewers get a new text all the same when a server never ends sending its letters. */
const LONGEST_MS = 20_000;

/** Changes texts on air once their letters have come: viewers see the old ones until then. Nobody waits long for that. */
export class ReadableChanges {
  /** One for all changes that wait: a score that changes every few seconds would never be seen. */
  private limit: Promise<void> | undefined;

  async show(letters: Promise<unknown>, show: () => void): Promise<void> {
    this.limit ??= new Promise((over) => setTimeout(over, LONGEST_MS));
    const { limit } = this;
    const arrived = letters.then(() => {
      if (this.limit === limit) this.limit = undefined;
    });
    await inTime(Promise.race([arrived, limit]).then(show));
  }
}

/** Before a graphic is played, it waits for its letters. Late ones are left out for a while, where boxes would be seen. */
export async function waitForLetters(letters: Promise<unknown>): Promise<void> {
  await inTime(letters);
  for (const face of document.fonts) {
    if (face.status === 'loading' && face.family.includes('Noto')) face.display = 'block';
  }
}
