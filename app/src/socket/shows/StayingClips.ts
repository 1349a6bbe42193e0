import { type Air, afterCommand, itemOf, type OnAir, OUTPUTS, type Output, stopCommand } from '../../../shared/air.ts';
import type { GraphicCommand, RenderTarget } from '../../../shared/protocol.ts';

const placeOf = (key: string, output: Output) => `${output} ${key}`;

/** What a clip replaces in the air stays in the picture until the new one is seen, on each output by itself. */
export class StayingClips {
  /** By the new clip and its output. What several are to replace leaves with the first that is seen. */
  private readonly places = new Map<string, Air>();

  /** A clip was put on air, and isn't seen yet. Gives what it keeps from coming. */
  note(command: GraphicCommand, output: Output, before: Air, air: Air): OnAir[] {
    const key = itemOf(command);
    this.hear(stopCommand(key), output); // played again, it leaves the picture at once
    const replaced = leftBetween(before, air, output);
    const unseen = replaced.filter(([other]) => this.places.has(placeOf(other, output))).map(([, item]) => item);
    // One that was never seen itself replaced nothing yet.
    const left = replaced.flatMap(([other, item]) => [
      ...(this.places.get(placeOf(other, output)) ?? [[other, { ...item, outputs: [output] }] as const]),
    ]);
    // This one also takes along what others are to replace.
    const others = [...this.places.values()].flatMap((below) =>
      leftBetween(below, afterCommand(below, command, output, 0), output),
    );
    this.places.set(placeOf(key, output), new Map([...this.below(key, output), ...others, ...left]));
    return unseen;
  }

  private below(key: string, output: Output): Air {
    return this.places.get(placeOf(key, output)) ?? new Map();
  }

  /** They can end until then, and obey like the others. */
  hear(command: GraphicCommand, target: RenderTarget): void {
    for (const [place, air] of this.places)
      this.places.set(place, afterCommand(air, command, target, performance.now()));
  }

  /** It is in the picture. Gives what leaves with that. */
  see(key: string, output: Output): Air {
    const below = this.below(key, output);
    this.forget(key, [output]);
    for (const other of below.keys()) this.hear(stopCommand(other), output);
    return below;
  }

  /** It is on its way into the picture no more. */
  forget(key: string, outputs: readonly Output[]): void {
    for (const output of outputs) this.places.delete(placeOf(key, output));
  }

  /** The air once clips that were never seen have left it: what only they were to replace is still there. */
  under(before: Air, air: Air): Air {
    const next = new Map(air);
    for (const output of OUTPUTS) {
      for (const [key] of leftBetween(before, air, output)) {
        const below = this.below(key, output);
        this.forget(key, [output]);
        for (const [other, item] of below) if (!this.isToLeave(other, output)) putBack(next, other, item);
      }
    }
    return next;
  }

  private isToLeave(key: string, output: Output): boolean {
    return [...this.places.values()].some((below) => below.get(key)?.outputs.includes(output));
  }
}

function putBack(air: Map<string, OnAir>, key: string, item: OnAir): void {
  const there = air.get(key);
  const outputs = OUTPUTS.filter((output) => item.outputs.includes(output) || there?.outputs.includes(output));
  const later = there ? [] : [...air].filter(([, { since }]) => since > item.since);
  for (const [other] of later) air.delete(other);
  for (const [other, one] of [[key, { ...(there ?? item), outputs }] as const, ...later]) air.set(other, one);
}

/** What was on this output, and isn't any more. */
const leftBetween = (before: Air, air: Air, output: Output) =>
  [...before].filter(([key, { outputs }]) => outputs.includes(output) && !air.get(key)?.outputs.includes(output));
