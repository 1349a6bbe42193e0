import { LONGEST_SILENCE_MS } from '../../../shared/clipCommands.ts';
import { sleep } from '../../shared/sleep.ts';
import { steady } from '../../shared/steady.ts';

/** A source accepts what is asked of it, and sends nothing: after so long operators hear of it, and then it is given up. */
const SILENCE_MS = 3000;
const LOOK_MS = 250;

interface Options {
  /** It hasn't begun, and somebody still wants it. */
  isAwaited(): boolean;
  onSilent(): void;
  onGivenUp(): void;
}

/** Looks after an element until there is a picture or a sound. One that is only slow comes late. */
export async function watchSilence(element: HTMLElement, { isAwaited, onSilent, onGivenUp }: Options): Promise<void> {
  let heardAt = steady();
  element.addEventListener('progress', () => {
    heardAt = steady();
  });
  for (let isTold = false; isAwaited() && !hasPicture(element); ) {
    const silence = steady() - heardAt;
    if (silence > LONGEST_SILENCE_MS) return onGivenUp();
    if (silence > SILENCE_MS && !isTold) {
      isTold = true;
      onSilent();
    }
    await sleep(LOOK_MS);
  }
}

/** Something of it is there already, and waits for the rest. */
const hasPicture = (element: HTMLElement) =>
  element instanceof HTMLMediaElement
    ? element.readyState >= element.HAVE_CURRENT_DATA
    : element instanceof HTMLImageElement && element.naturalWidth > 0;
