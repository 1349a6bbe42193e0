import { dataOf } from './commandData.ts';
import type { FormerValues } from './graphicPage.ts';
import type { GraphicCommand } from './protocol.ts';

/** A field that a data feed changes every second mustn't make the command grow all day. */
const KEPT = 50;
/** Enough to know a time or a choice by. */
const KEPT_LETTERS = 40;

const textOf = (value: unknown) => String(value ?? '').trim();

/** The command with a note of what it changes on air. One that tells the air again brings its notes along. */
export function withFormerValues(
  command: GraphicCommand,
  told: Record<string, unknown> & Pick<GraphicCommand, 'formerValues'>,
  airedFor: number,
): GraphicCommand {
  if (command.formerValues) return command;
  // in maps, as graphics of others have fields like "constructor"
  const before = new Map(Object.entries(dataOf(told)));
  const former = new Map(Object.entries(told.formerValues ?? {}));
  const changed = Object.entries(dataOf(command)).filter(
    ([field, value]) => typeof value !== 'object' && textOf(value) !== textOf(before.get(field)),
  );
  const noted = changed.map(([field]) => {
    const gone = [textOf(before.get(field)).slice(0, KEPT_LETTERS), airedFor] as const;
    return [field, [...(former.get(field) ?? []), gone].slice(-KEPT)] as const;
  });
  return { ...command, formerValues: { ...told.formerValues, ...Object.fromEntries(noted) } };
}

/** After how many milliseconds on air a field got the text that it has. */
export const setAt = (formerValues: FormerValues, field: string): number => formerValues[field]?.at(-1)?.[1] ?? 0;
