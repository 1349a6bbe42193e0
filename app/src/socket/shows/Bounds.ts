import { type Air, endOf, type OnAir } from '../../../shared/air.ts';
import type { GraphicCommand } from '../../../shared/protocol.ts';
import { lettersIn, numericReading } from '../../utils/looseValues.ts';
import type { Programme } from './Programme.ts';

/** In letters. */
const MOST = { inOne: 1_000_000, inAll: 200_000_000, inRuns: 100_000 };
/** However little an item says, it counts for so much: a hundred fill a show. */
const LEAST = 10_000;
/** No template has a longer name. */
const LONGEST_TEMPLATE = 1000;
/** Every show may have these, also when the others have filled the memory. */
const ALWAYS = 20;

const sizes = new WeakMap<GraphicCommand, number>();

function sizeOf(command: GraphicCommand): number {
  const size = sizes.get(command) ?? Math.max(LEAST, lettersIn(command));
  sizes.set(command, size);
  return size;
}

function sizeOfAll(air: Air): number {
  let size = 0;
  for (const { command } of air.values()) size += sizeOf(command);
  return size;
}

const bare = new WeakSet<GraphicCommand>();

/** Only so much was kept of it that it can be taken out in time. */
export const isBare = (command: GraphicCommand) => bare.has(command);

function bared({ itemId, template, hold }: GraphicCommand): GraphicCommand {
  const command = { itemId, template, hold: numericReading(hold) || 0 };
  bare.add(command);
  return command;
}

/** Keeps what anybody may put on air at the hosted service within its memory. */
export class Bounds {
  /** So many rows that went out are remembered of each show. */
  static readonly REMEMBERED_ROWS = 50;
  private inAll = 0;

  /** The air as it is kept after a change. */
  keep(before: Air, air: Air): Air {
    const others = this.inAll - sizeOfAll(before);
    const kept = within(air, Math.min(MOST.inOne, MOST.inAll - others));
    this.inAll = others + sizeOfAll(kept);
    return kept;
  }

  /** Timelines are names only, and few: whoever has more of them means something else, and loses them. */
  keepRuns(runs: Programme['runs']): Programme['runs'] {
    const names = Object.entries(runs).map(([group, { played, given }]) => [group, played, [...given.keys()]]);
    return lettersIn(names) > MOST.inRuns ? {} : runs;
  }
}

/** The largest items lose their content first; then those are forgotten that stay longest. */
function within(air: Air, most: number): Air {
  let size = sizeOfAll(air);
  if (size <= most) return air;
  const next = new Map([...air].filter(([, { command }]) => command.template.length <= LONGEST_TEMPLATE));
  for (const [key, item] of [...next].sort(([, a], [, b]) => sizeOf(b.command) - sizeOf(a.command))) {
    if (size <= most) return next;
    if (sizeOf(item.command) === LEAST) break; // the rest are as small as can be
    size -= sizeOf(item.command) - LEAST;
    next.set(key, { ...item, command: bared(item.command) });
  }
  const stay = (item: OnAir) => endOf(item) ?? Number.MAX_VALUE;
  const kept = [...next].reverse().sort(([, a], [, b]) => stay(a) - stay(b));
  for (const [key] of kept.slice(Math.max(ALWAYS, Math.floor(most / LEAST)))) next.delete(key);
  return next;
}
