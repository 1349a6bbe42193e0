import { inTime } from './inTime.ts';

/** Viewers get a new text all the same when a server never ends sending its letters. */
const LONGEST_MS = 20_000;

/** Changes a text on air once its letters have come: viewers see the old one until then. Nobody waits long for that. */
export async function showReadable(letters: Promise<unknown>, show: () => void): Promise<void> {
  await inTime(inTime(letters, undefined, LONGEST_MS).then(show));
}

/** Before a graphic is played, it waits for its letters. Late ones are left out for a while, where boxes would be seen. */
export async function waitForLetters(letters: Promise<unknown>): Promise<void> {
  await inTime(letters);
  for (const face of document.fonts) {
    if (face.status === 'loading' && face.family.includes('Noto')) face.display = 'block';
  }
}
