import type { GraphicCommand, RenderTarget } from '../../../shared/protocol.ts';

export type Output = 1 | 2;
export const OUTPUTS: readonly Output[] = [1, 2];

export interface OnAir {
  /** What the render pages were told last: the values on the screen. */
  command: GraphicCommand;
  outputs: readonly Output[];
  /** On the steady clock, as all times of the air are. */
  since: number;
}

/** Everything on air by item id, in the order it went on. */
export type Air = ReadonlyMap<string, OnAir>;

export const outputsOf = (target: RenderTarget): readonly Output[] => (target === 'both' ? OUTPUTS : [target]);
export const targetOf = (outputs: readonly Output[]): RenderTarget => (outputs.length > 1 ? 'both' : (outputs[0] ?? 1));

/** The air after a command that the server relayed to the render pages. */
export function afterCommand(air: Air, told: GraphicCommand, target: RenderTarget, now: number): Air {
  const { airedFor = 0, ...sent } = told;
  // Anybody of the team may have sent it, with whatever in it.
  const command = { ...sent, itemId: String(sent.itemId), template: String(sent.template ?? '') };
  const { itemId } = command;
  const before = air.get(itemId);
  const named = outputsOf(target);
  const next = new Map(air);
  if (command.animation === 'animate-out') {
    const left = before?.outputs.filter((output) => !named.includes(output)) ?? [];
    if (before && left.length) next.set(itemId, { ...before, outputs: left });
    else next.delete(itemId);
  } else if (command.animation === 'animate-in' || before) {
    const outputs = command.animation
      ? OUTPUTS.filter((output) => named.includes(output) || before?.outputs.includes(output))
      : before!.outputs;
    next.set(itemId, { command, outputs, since: before?.since ?? now - airedFor });
  }
  return next;
}

/** What shows a graphic again where it isn't any more: as it was, behind all that came later. */
export const again = ({ command, since }: OnAir, now: number): GraphicCommand => ({
  ...command,
  animation: 'animate-in',
  airedFor: now - since,
});

export function without(air: Air, itemId: string): Air {
  const next = new Map(air);
  next.delete(itemId);
  return next;
}

/** When a graphic goes out by itself; null: it stays until somebody takes it out. */
export function endOf({ command, since }: OnAir): number | null {
  return command.hold ? since + command.hold * 1000 : null;
}
