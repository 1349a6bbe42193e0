import { LONGEST_STUDIO_PLAN } from '../../shared/bookings.ts';
import { recordOf } from '../../shared/looseValues.ts';

export const KINDS = ['camera', 'light', 'desk', 'person', 'wall', 'model'] as const;
export type Kind = (typeof KINDS)[number];

/** Something in the studio. Its place is in metres from the middle of the floor: to the right, and to the front. */
export interface Thing {
  id: number;
  kind: Kind;
  name: string;
  x: number;
  z: number;
  /** Degrees, clockwise from above; at 0 it faces the front. */
  turn: number;
  /** Where a model comes from. */
  address?: string;
}

export interface Plan {
  things: readonly Thing[];
}

/** The floor is a square of so many metres. */
export const FLOOR = 12;

export const lengthOf = (plan: Plan) => JSON.stringify(plan).length;

/** A plan that is too long already may still get shorter. */
export const mayBecome = (now: Plan, next: Plan) => lengthOf(next) <= Math.max(LONGEST_STUDIO_PLAN, lengthOf(now) - 1);

/** What a booking holds; anything else in it stands for nothing. */
export function planFrom(stored: unknown): Plan {
  const { things } = recordOf(stored);
  const seen = new Set<number>();
  const isNew = ({ id }: Thing) => !seen.has(id) && seen.add(id);
  return { things: Array.isArray(things) ? things.filter(isThing).filter(isNew) : [] };
}

function isThing(value: unknown): value is Thing {
  const { id, kind, name, x, z, turn, address } = recordOf(value);
  return (
    [id, x, z, turn].every(Number.isFinite) &&
    KINDS.includes(kind as Kind) &&
    typeof name === 'string' &&
    (kind === 'model') === (typeof address === 'string')
  );
}

/** On the floor, to the tenth of a metre. */
export const placed = (metres: number) => Math.round(Math.min(Math.max(metres, -FLOOR / 2), FLOOR / 2) * 10) / 10;

export const turned = (degrees: number) => ((Math.round(degrees) % 360) + 360) % 360;

/** How something at this place has to turn to face the middle of the floor. */
const towardsMiddle = (x: number, z: number) => turned((Math.atan2(x, -z) * 180) / Math.PI);

interface Habit {
  /** Where the first one goes, how far the next ones stand beside it, and whether it looks at the middle. */
  x: number;
  z: number;
  apart: number;
  aims?: boolean;
}

/** Whoever adds one thing after the other gets a studio that only needs to be put right. */
const HABITS: Record<Kind, Habit> = {
  camera: { x: 0, z: 4.4, apart: 2.8, aims: true },
  light: { x: -3.6, z: 2.2, apart: 7.2, aims: true },
  desk: { x: 0, z: 0, apart: 3 },
  person: { x: 0, z: -0.9, apart: 1 },
  wall: { x: 0, z: -3.4, apart: 3 },
  model: { x: 2.6, z: -1, apart: 2 },
};

/** The usual place of the first one, then on both sides of it, then in rows behind. */
function placesFor({ x, z, apart }: Habit): Pick<Thing, 'x' | 'z'>[] {
  const besides = Array.from({ length: 1 + 2 * Math.floor(FLOOR / apart) }, (_, number) => {
    return Math.ceil(number / 2) * apart * (number % 2 ? 1 : -1);
  });
  const isOnFloor = (place: Pick<Thing, 'x' | 'z'>) => Math.max(Math.abs(place.x), Math.abs(place.z)) <= FLOOR / 2;
  return Array.from({ length: FLOOR }, (_, row) => besides.map((beside) => ({ x: x + beside, z: z - row })))
    .flat()
    .filter(isOnFloor);
}

/** A new thing, where there is room for it. */
export function newThing(kind: Kind, things: readonly Thing[], more: { name: string; address?: string }): Thing {
  const habit = HABITS[kind];
  const isFree = (place: Pick<Thing, 'x' | 'z'>) =>
    !things.some((thing) => thing.kind === kind && Math.hypot(thing.x - place.x, thing.z - place.z) < 0.9);
  const place = placesFor(habit).find(isFree) ?? { x: 0, z: 0 };
  const turn = habit.aims ? towardsMiddle(place.x, place.z) : 0;
  const id = Math.max(0, ...things.map((thing) => thing.id)) + 1;
  return { id, kind, x: placed(place.x), z: placed(place.z), turn, ...more };
}

/** "Camera 2" beside "Camera 1". */
export function freeName(word: string, things: readonly Thing[]): string {
  const isTaken = (name: string) => things.some((thing) => thing.name === name);
  let number = 1;
  while (isTaken(`${word} ${number}`)) number++;
  return `${word} ${number}`;
}
