import { steady } from '../../shared/steady.ts';
import { hear, takeUp } from './now.ts';
import { listenToPlaces } from './places.ts';

/** After so long without this page nobody expects the list to go on. */
const ABSENCE_SECONDS = 5;
const OPEN_AT = 'torva-music-open-at';

/** Follows the sound itself, also one that began before this page was loaded. */
export async function followMusic(): Promise<void> {
  const absence = (steady() - Number(localStorage.getItem(OPEN_AT))) / 1000;
  await takeUp(absence < ABSENCE_SECONDS);
  listenToPlaces(hear);
  const stay = () => localStorage.setItem(OPEN_AT, String(steady()));
  stay();
  setInterval(stay, 1000);
}
