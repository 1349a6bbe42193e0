/**
 * The family's moves. CSS draws what stands; an animation only leads there or away. A plate grows out of its corner as
 * a quarter disc, then its end travels on; the texts it carries land a little later; the spark goes ahead of it all.
 */
const SET_OFF = 'cubic-bezier(.5,0,.8,.55)';
export const LAND = 'cubic-bezier(.14,.6,.12,1)';
const FOLLOW = 'cubic-bezier(.4,0,.1,1)';
const GLIDE = 'cubic-bezier(.5,0,.1,1)';

/** Where an element was when a move began that overtakes another. */
export type Standpoints = Map<Element, Keyframe>;

export function enter(plate: HTMLElement): Animation[] {
  const height = plate.offsetHeight;
  const seed = 140 + height / 3;
  const way = Math.max(plate.offsetWidth - height, 1);
  const duration = seed + 440 + way / 4;
  const delay = after(plate);
  const setOff = (2.25 * height * (duration - seed)) / seed / way;
  const travel = `cubic-bezier(.3,${Math.min(0.3 * setOff, 0.9)},.08,1)`;

  return [
    plate.animate(
      [
        { ...disc(plate, 0), easing: SET_OFF },
        { ...disc(plate, 1), offset: seed / duration, easing: travel },
      ],
      {
        duration,
        delay,
        fill: 'backwards',
      },
    ),
    ...sparks(plate).map((spark) =>
      spark.animate([{ scale: flood(plate, spark), offset: 0 }], {
        duration: duration * 0.7,
        delay: delay + seed * 0.8,
        easing: GLIDE,
        fill: 'backwards',
      }),
    ),
    ...marks(plate).map((mark) =>
      mark.animate([{ opacity: 0, offset: 0 }], { duration: 300, delay: delay + duration * 0.5, fill: 'backwards' }),
    ),
    ...land(texts(plate), duration, delay + seed * 0.6),
  ];
}

/** The same way back, in about half the time. */
export function leave(plate: HTMLElement, from: Standpoints): Animation[] {
  const height = plate.offsetHeight;
  const duration = 470 + height / 3;
  // What is hardly wider than high has little way to go before it closes.
  const way = height ? Math.max(plate.offsetWidth / height - 1, 0) : 0;
  const options = { fill: 'both' } as const;
  return [
    plate.animate(
      [
        { ...from.get(plate), offset: 0, easing: 'cubic-bezier(.6,0,.5,1)' },
        { ...disc(plate, 1), offset: Math.min(0.2 + way / 2, 0.7), easing: 'cubic-bezier(.4,0,.7,.6)' },
        disc(plate, 0),
      ],
      { ...options, duration, delay: 40 },
    ),
    ...depart(texts(plate), duration * 0.65, from),
    ...sparks(plate).map((spark) =>
      spark.animate([{ ...from.get(spark), offset: 0 }, { scale: flood(plate, spark) }], {
        ...options,
        duration: duration * 0.5,
        delay: duration * 0.35,
        easing: 'ease-in-out',
      }),
    ),
    ...marks(plate).map((mark) => mark.animate({ opacity: [1, 0] }, { ...options, duration: duration * 0.35 })),
  ];
}

/** Texts are carried in, one a little behind the other. */
export function land(lines: HTMLElement[], duration: number, delay: number): Animation[] {
  return lines.map((line, i) =>
    line.animate(
      [
        { translate: '-90px 0', opacity: 0, offset: 0 },
        { opacity: 1, offset: 0.7 },
      ],
      {
        duration,
        delay: delay + (i * 100) / lines.length,
        easing: LAND,
        fill: 'backwards',
      },
    ),
  );
}

function depart(lines: HTMLElement[], duration: number, from: Standpoints): Animation[] {
  return lines.map((line, i) =>
    line.animate([{ ...from.get(line), offset: 0 }, { translate: '-110px 0' }], {
      duration,
      delay: i * 20,
      easing: 'cubic-bezier(.6,0,.8,.4)',
      fill: 'both',
    }),
  );
}

/** Played again while it was leaving: everything returns from where it is. */
export function comeBack(from: Standpoints): Animation[] {
  return [...from].map(([element, frame]) =>
    element.animate([{ ...frame, offset: 0 }], { duration: 480, easing: LAND }),
  );
}

/** Something on air has changed: the spark floods its key once, or swells as far as the texts there leave it room. */
export function announce(plate: HTMLElement) {
  for (const spark of sparks(plate)) {
    const key = spark.parentElement!;
    const room = roomIn(key) / spark.offsetHeight;
    const scale = key !== plate && room === Infinity ? flood(key, spark) : Math.min(room, 1.4);
    const flooded = { scale, offset: 0.35, easing: GLIDE };
    spark.animate([{ offset: 0, easing: 'cubic-bezier(.5,0,.2,1)' }, flooded], { duration: 900 });
    for (const mark of marks(key))
      mark.animate([{ offset: 0 }, { opacity: 0, offset: 0.15 }, { opacity: 0, offset: 0.6 }], 900);
  }
}

/** How far a disc can grow out of the corner without touching what is read there. */
function roomIn(key: HTMLElement): number {
  const read = [...key.querySelectorAll<HTMLElement>('.move, [data-field], .upright')].filter((it) => it.offsetWidth);
  const places = read.map((it) => positionOn(key, it));
  return Math.min(...places.map(({ x, y }) => Math.max(Math.hypot(x, y) - 4, 0)));
}

/** A copy of a line that stays where the line is now. */
export interface Copy {
  copy: HTMLElement;
  place: DOMPoint;
}

export function leaveBehind(line: HTMLElement): Copy {
  const copy = line.cloneNode(true) as HTMLElement;
  delete copy.dataset.field;
  return { copy, place: positionOn(groundOf(line), line) };
}

const LIFT_MS = 180;

/** The old line lifts off, then the new one lands: they are never printed over each other. */
export function replace(line: HTMLElement, { copy, place }: Copy) {
  Object.assign(copy.style, { position: 'absolute', margin: 0, left: 0, top: 0 });
  line.after(copy);
  // What is around the line may have moved for the new text.
  const origin = positionOn(groundOf(line), copy);
  Object.assign(copy.style, { left: `${place.x - origin.x}px`, top: `${place.y - origin.y}px` });
  const lift = copy.animate(
    { opacity: 0, translate: '0 max(-.3em, -32px)' },
    { duration: LIFT_MS, easing: 'ease-in', fill: 'forwards' },
  );
  lift.onfinish = lift.oncancel = () => copy.remove();
  line.animate(
    { opacity: [0, 1], translate: ['0 min(.3em, 32px)', '0 0'] },
    { duration: 460, delay: LIFT_MS, easing: LAND, fill: 'backwards' },
  );
}

/** Writes something new on a line before everybody's eyes. */
export function exchange(line: HTMLElement, write: () => void) {
  const old = leaveBehind(line);
  write();
  replace(line, old);
}

const groundOf = (line: HTMLElement) => line.closest<HTMLElement>('.plate, .full')!;

interface Box {
  element: HTMLElement;
  width: number;
  height: number;
}

/** How plates, their keys and their texts stand in a moment. */
export interface Layout {
  boxes: Box[];
  texts: { plate: HTMLElement; text: HTMLElement; place: DOMPoint }[];
}

const RESIZE = 'resize';

/** The layout as it is seen now; a resize that was under way makes room for the next one. */
export function takeLayout(plates: HTMLElement[]): Layout {
  const boxes = plates.flatMap((plate) => [plate, ...plate.querySelectorAll<HTMLElement>('.key')]).map(boxOf);
  const places = plates.flatMap((plate) =>
    texts(plate).map((text) => ({ plate, text, place: positionOn(plate, text) })),
  );
  for (const move of boxes.flatMap(({ element }) => element.getAnimations())) if (move.id === RESIZE) move.cancel();
  return { boxes, texts: places };
}

/** Plates and keys follow the length of their texts, and what these push aside goes there: nothing jumps. */
export function changeLayout({ boxes, texts }: Layout) {
  const now = boxes.map(({ element }) => boxOf(element));
  for (const [i, { element, width, height }] of boxes.entries()) {
    const next = now[i]!;
    if (width === next.width && height === next.height) continue;
    element.animate(
      { width: [`${width}px`, `${next.width}px`], height: [`${height}px`, `${next.height}px`] },
      { id: RESIZE, duration: 560, easing: FOLLOW },
    );
  }
  for (const { plate, text, place } of texts) {
    const { x, y } = positionOn(plate, text);
    if (text.getAnimations().length || (place.x === x && place.y === y)) continue;
    text.animate({ translate: [`${place.x - x}px ${place.y - y}px`, '0 0'] }, { duration: 560, easing: FOLLOW });
  }
}

const boxOf = (element: HTMLElement): Box => ({
  element,
  width: element.offsetWidth,
  height: element.offsetHeight,
});

function positionOn(ground: HTMLElement, text: HTMLElement): DOMPoint {
  const at = new DOMPoint();
  for (let part: Element | null = text; part instanceof HTMLElement && part !== ground; part = part.offsetParent) {
    at.x += part.offsetLeft;
    at.y += part.offsetTop;
  }
  return at;
}

/** What is put somewhere else on air goes there. */
export function glide(elements: HTMLElement[], put: () => void) {
  const standpoints = elements.map((element) => element.getBoundingClientRect());
  put();
  for (const [i, element] of elements.entries()) {
    const [was, now] = [standpoints[i]!, element.getBoundingClientRect()];
    if (was.x === now.x && was.y === now.y) continue;
    const translate = [`${was.x - now.x}px ${was.y - now.y}px`, '0 0'];
    element.animate({ translate }, { duration: 560, easing: FOLLOW });
  }
}

/** Reads where running moves have brought their elements, then ends them. */
export function takeOver(moves: Animation[]): Standpoints {
  const from: Standpoints = new Map();
  for (const move of moves) {
    if (!(move.effect instanceof KeyframeEffect) || !move.effect.target) continue;
    const { clipPath, translate, scale, opacity, borderWidth } = getComputedStyle(move.effect.target);
    from.set(move.effect.target, { clipPath, translate, scale, opacity, borderWidth });
  }
  for (const move of moves) move.cancel();
  return from;
}

/** A quarter disc in the plate's corner, from nothing (0) to its full height (1), as far as the plate is wide. */
function disc(plate: HTMLElement, part: number): Keyframe {
  const height = plate.offsetHeight;
  const beyond = `max(0px, 100% - ${height * part}px)`;
  return { clipPath: `inset(0 ${beyond} ${beyond} 0 round 0 0 ${height}px 0)` };
}

/** A larger disc on a plate is taken for a flash. */
const LARGEST_SPARK = 208;

function flood(area: HTMLElement, spark: HTMLElement): number {
  const height = area.offsetHeight;
  return (area.matches('.full') ? height : Math.min(height, LARGEST_SPARK)) / spark.offsetHeight;
}

/** Plates that come later say so: `data-after`, in milliseconds. */
function after(plate: HTMLElement): number {
  return Number(plate.dataset.after ?? 0);
}

const texts = (plate: HTMLElement) => [...plate.querySelectorAll<HTMLElement>('.move')];
const sparks = (plate: HTMLElement) => [...plate.querySelectorAll<HTMLElement>('.spark')];
/** What has the spark's colour leaves the key to it. */
const marks = (plate: HTMLElement) => [...plate.querySelectorAll<HTMLElement>('.mark')];
