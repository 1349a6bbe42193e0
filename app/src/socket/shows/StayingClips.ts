import { type Air, afterCommand, OUTPUTS, type Output } from '../../../shared/air.ts';
import type { GraphicCommand, RenderTarget } from '../../../shared/protocol.ts';

const placeOf = (key: string, output: Output) => `${output} ${key}`;

/** What a clip replaces in the air stays in the picture until the new one is seen, on each output by itself. */
export class StayingClips {
  /** By the new clip and its output. */
  private readonly places = new Map<string, Air>();

  /** A clip was put on air, and isn't seen yet. */
  note(key: string, output: Output, before: Air, air: Air): void {
    const left = [...before].filter(
      ([other, { outputs }]) => outputs.includes(output) && !air.get(other)?.outputs.includes(output),
    );
    // One that was never seen itself replaced nothing yet.
    const under = left.flatMap(([other, item]) => [
      ...(this.places.get(placeOf(other, output)) ?? [[other, { ...item, outputs: [output] }] as const]),
    ]);
    const place = placeOf(key, output);
    const all = [...(this.places.get(place) ?? []), ...under];
    // Played again, a clip leaves the picture at once.
    this.places.set(place, new Map(all.filter(([other]) => other !== key)));
  }

  /** They can end until then, and obey like the others. */
  hear(command: GraphicCommand, target: RenderTarget): void {
    for (const [place, air] of this.places)
      this.places.set(place, afterCommand(air, command, target, performance.now()));
  }

  /** It is in the picture, or on its way there no more. */
  forget(key: string, outputs: readonly Output[]): void {
    for (const output of outputs) this.places.delete(placeOf(key, output));
  }

  /** The air once a clip that was never seen has left it: what it was to replace is still there. */
  under(key: string, air: Air): Air {
    const next = new Map(air);
    for (const output of OUTPUTS) {
      if (air.get(key)?.outputs.includes(output)) continue;
      for (const [other, item] of this.places.get(placeOf(key, output)) ?? []) {
        const outputs = OUTPUTS.filter((each) => each === output || next.get(other)?.outputs.includes(each));
        next.set(other, { ...(next.get(other) ?? item), outputs });
      }
    }
    return next;
  }
}
