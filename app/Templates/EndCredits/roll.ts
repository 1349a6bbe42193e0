/** Pixels a second, with time to read: whole ones for each picture at 25 and at 50 a second. */
const SPEED = 100;
const [BOTTOM, MIDDLE] = [1080, 540];
/** Seconds in which the programme can be read before it rolls. */
const STAND = 2.6;
/** The way on which the roll gathers speed and loses it, and the seconds that this takes. */
const RAMP = 90;
const RAMP_SECONDS = (2 * RAMP) / SPEED;
const [GATHERING, LOSING] = ['cubic-bezier(.33,0,.67,.33)', 'cubic-bezier(.33,.67,.67,1)'];

/** From one place and moment to the next. */
interface Leg {
  y: number;
  /** In seconds. */
  at: number;
  easing?: string;
}

/**
 * Rolls a list that begins with the programme in the middle, or else below the picture, until its last line stands
 * there, or else everything is gone. A list that is changed on air goes on from where it is. Its pages are only there
 * while they are in the picture: so it may be as long as it likes.
 */
export function roll(list: HTMLElement, pages: HTMLElement[], live: boolean) {
  const [first, last] = [list.firstElementChild, list.lastElementChild] as [HTMLElement, HTMLElement];
  const comesToRest = last.textContent !== '';
  const end = comesToRest ? inMiddle(last) : -list.offsetHeight;
  const [before] = list.getAnimations();
  const rolls = live && Number(before?.currentTime) > STAND * 1000;
  const hasEnded = live && !before;
  const start = rolls || hasEnded ? heightOf(list) : first.hidden ? BOTTOM : inMiddle(first);

  before?.cancel();
  list.style.translate = `0 ${end}px`;
  if (start <= end) return;
  const legs = way(start, end, !rolls && start < BOTTOM, comesToRest);
  move(list, legs);
  for (const page of pages) showInTime(page, legs);
}

const heightOf = (list: HTMLElement) => Number.parseFloat(getComputedStyle(list).translate.split(' ')[1] ?? '0');
const inMiddle = (line: HTMLElement) => MIDDLE - line.offsetTop - line.offsetHeight / 2;

function way(start: number, end: number, stands: boolean, comesToRest: boolean): Leg[] {
  const legs: Leg[] = [{ y: start, at: 0 }];
  const go = (y: number, seconds: number) => legs.push({ y, at: legs.at(-1)!.at + seconds });
  if (stands) {
    go(start, STAND);
    legs.at(-1)!.easing = GATHERING;
    go(start - RAMP, RAMP_SECONDS);
  }
  const slowsDown = Math.min(legs.at(-1)!.y, comesToRest ? end + RAMP : end);
  go(slowsDown, (legs.at(-1)!.y - slowsDown) / SPEED);
  if (comesToRest) {
    legs.at(-1)!.easing = LOSING;
    go(end, RAMP_SECONDS);
  }
  return legs;
}

function move(list: HTMLElement, legs: Leg[]) {
  const whole = legs.at(-1)!.at;
  const frames = legs.map(({ y, at, easing = 'linear' }) => ({ translate: `0 ${y}px`, offset: at / whole, easing }));
  list.animate(frames, whole * 1000);
}

function showInTime(page: HTMLElement, legs: Leg[]) {
  const comes = timeAt(BOTTOM - page.offsetTop + RAMP, legs);
  const goes = timeAt(-page.offsetTop - page.offsetHeight - RAMP, legs);
  page.animate([{ visibility: 'visible' }, { visibility: 'visible' }], {
    delay: comes * 1000,
    duration: (goes - comes) * 1000,
  });
}

/** When the list is at a height, roughly: the ramps count as if they were even. */
function timeAt(y: number, legs: Leg[]): number {
  const next = legs.findIndex((leg) => leg.y < y);
  if (next === 0) return 0;
  if (next < 0) return legs.at(-1)!.at;
  const [from, to] = [legs[next - 1]!, legs[next]!];
  return from.at + ((from.y - y) / (from.y - to.y)) * (to.at - from.at);
}
