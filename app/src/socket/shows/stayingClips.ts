import { type Air, type OnAir, OUTPUTS, type Output } from '../../../shared/air.ts';
import type { Programme } from './Programme.ts';

/** What a clip has just replaced in the air: in the picture it stands until the new one is seen. */
export function stayingUnder(key: string, { air: before, staying }: Programme, air: Air): Air {
  const left = [...before].filter(
    ([other, item]) => other !== key && air.get(other)?.outputs.length !== item.outputs.length,
  );
  // One that was never seen itself replaced nothing yet.
  return new Map(left.flatMap(([other, item]) => [...(staying.get(other) ?? [[other, item] as const])]));
}

/** The air after a clip that was never seen is gone from some outputs: what it was to replace is still there. */
export function withStaying(air: Air, staying: Air | undefined, outputs: readonly Output[]): Air {
  if (!staying?.size) return air;
  const next = new Map<string, OnAir>(air);
  for (const [key, item] of staying) {
    const there = OUTPUTS.filter(
      (output) => air.get(key)?.outputs.includes(output) || (outputs.includes(output) && item.outputs.includes(output)),
    );
    if (there.length) next.set(key, { ...item, outputs: there });
  }
  return next;
}
