import { type OnAir, OUTPUTS, type Output } from '../../../shared/air.ts';
import type { AirReport, ClipStart, GraphicCommand } from '../../../shared/protocol.ts';
import type { Run, Show, TimelineStep } from '../../../shared/show.ts';
import { asText, isRecord, recordOf } from '../../utils/looseValues.ts';

// What pages tell about the show, as far as it can be read: a time that is none would stop the clock of its account.

const isTime = (value: unknown): value is number => Number.isFinite(value);
const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);
const textsOf = (value: unknown) => listOf(value).map(asText);

/** What a page shows, with its times on the server's clock: no two computers agree on the time. */
export function shownGraphics(told: unknown, now: number): AirReport['graphics'] {
  const { now: theirs, graphics } = recordOf(told);
  return listOf(graphics).flatMap((graphic) => {
    const { command, since } = recordOf(graphic);
    if (!isRecord(command) || !isTime(since) || !isTime(theirs)) return [];
    return { command: { ...command, itemId: asText(command.itemId) } as GraphicCommand, since: since + now - theirs };
  });
}

export function clipStart(told: unknown): ClipStart | undefined {
  const { itemId, now, since, trimStart } = recordOf(told);
  if (!isTime(now) || !isTime(since) || !isTime(trimStart)) return undefined;
  return { itemId: asText(itemId), now, since, trimStart };
}

export function timelineStep(told: unknown): TimelineStep {
  const { group, run, due, missed, isOver } = recordOf(told);
  return {
    group: asText(group),
    run: asText(run),
    due: textsOf(due),
    missed: textsOf(missed),
    isOver: isOver === true,
  };
}

export function rememberedShow(told: unknown): Show | undefined {
  const { now, items, played, runs, current } = recordOf(told);
  if (!isTime(now)) return undefined;
  return {
    ...{ life: '', changes: 0, isWhole: true, now, order: [] },
    items: pairsOf(items).flatMap(([key, item]): [string, OnAir][] => {
      const { command, outputs, since } = recordOf(item);
      const on = OUTPUTS.filter((output) => listOf(outputs).includes(output)) as Output[];
      return isRecord(command) && isTime(since) && on.length
        ? [[key, { command: { ...command, itemId: key } as GraphicCommand, outputs: on, since }]]
        : [];
    }),
    played: pairsOf(played).filter((pair): pair is [string, number] => isTime(pair[1])),
    current: typeof current === 'string' ? current : null,
    runs: Object.fromEntries(
      Object.entries(recordOf(runs)).flatMap(([group, run]): [string, Run][] => {
        const { id, startedAt, played: done } = recordOf(run);
        return isTime(startedAt) ? [[group, { id: asText(id), startedAt, played: textsOf(done) }]] : [];
      }),
    ),
  };
}

const pairsOf = (value: unknown): [string, unknown][] =>
  listOf(value).flatMap((pair) => (Array.isArray(pair) ? [[asText(pair[0]), pair[1]]] : []));
