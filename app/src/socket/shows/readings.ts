import { isWebPage, itemOf, type OnAir, OUTPUTS, type Output } from '../../../shared/air.ts';
import type { Sent } from '../../../shared/looseValues.ts';
import type { AirReport, ClipStart, GraphicCommand } from '../../../shared/protocol.ts';
import type { Memory, Outcome, Run, TimelineStep } from '../../../shared/show.ts';
import { asText, isRecord, recordOf } from '../../utils/looseValues.ts';
import { REMEMBERED_ROWS } from './Programme.ts';

// What pages tell about the show, as far as it can be read: a time that is none would stop the clock of its account.

const LATEST = 1e15;
const isTime = (value: unknown): value is number => typeof value === 'number' && Math.abs(value) < LATEST;

export const LONGEST_NAME = 200;
/** Nobody calls a row or a timeline by a longer one. */
export const isName = (text: string) => text.length <= LONGEST_NAME;

/** No page shows more graphics. */
const MOST_SHOWN = 300;
const listOf = (value: unknown, most = REMEMBERED_ROWS): unknown[] =>
  Array.isArray(value) ? value.slice(0, most) : [];
const namesOf = (value: unknown) => listOf(value).map(asText).filter(isName);

/** What a page shows, with its times on the server's clock: no two computers agree on the time. */
export function shownGraphics(told: Sent<AirReport>, now: number): AirReport['graphics'] {
  const { now: theirs, graphics } = recordOf(told);
  return listOf(graphics, MOST_SHOWN).flatMap((graphic) => {
    const { command, since } = recordOf(graphic);
    const itemId = asText(recordOf(command).itemId);
    if (!isRecord(command) || !isName(itemId) || !isTime(since) || !isTime(theirs)) return [];
    return { command: { ...command, itemId } as GraphicCommand, since: since + now - theirs };
  });
}

export function clipStart(told: Sent<ClipStart>): ClipStart | undefined {
  const { itemId, now, since, trimStart } = recordOf(told);
  if (!isTime(now) || !isTime(since) || !isTime(trimStart)) return undefined;
  return { itemId: asText(itemId), now, since, trimStart };
}

export function timelineStep(told: Sent<TimelineStep>): TimelineStep {
  const { group, run, due, missed, late, isOver } = recordOf(told);
  return {
    group: asText(group),
    run: asText(run),
    due: namesOf(due),
    missed: namesOf(missed),
    late: namesOf(late),
    isOver: isOver === true,
  };
}

/** Only what a desktop has kept itself names web pages: its window opens them again. */
export function rememberedShow(told: Sent<Memory>, isKept = false): Memory | undefined {
  const { now, items, played, runs, latest } = recordOf(told);
  if (!isTime(now)) return undefined;
  return {
    now,
    items: namedIn(items).flatMap(([key, item]) => rememberedItem(key, item, isKept)),
    played: namedIn(played).filter((pair): pair is [string, number] => isTime(pair[1])),
    latest: typeof latest === 'string' && isName(latest) ? latest : null,
    runs: Object.fromEntries(
      namedIn(Object.entries(recordOf(runs))).flatMap(([group, run]): [string, Run][] => {
        const { id, startedAt, played: done } = recordOf(run);
        const isRun = isName(asText(id)) && isTime(startedAt);
        return isRun ? [[group, { id: asText(id), startedAt, played: namesOf(done) }]] : [];
      }),
    ),
  };
}

const STATES: readonly unknown[] = ['building', 'sent', 'overtaken', 'rehearsed'] satisfies Outcome['state'][];

/** What the desktop's window tells of a row. */
export function outcomeOf({ state, says }: Record<string, unknown>): Omit<Outcome, 'at'> {
  const told = says === undefined ? {} : { says: asText(says) };
  if (STATES.includes(state)) return { state: state as Outcome['state'], ...told };
  return { state: 'failed', says: asText(says) };
}

/** Only what a command could have put on air: nothing else could be taken out again. */
function rememberedItem(key: string, item: unknown, isKept: boolean): [string, OnAir][] {
  const { command, outputs, since, standsFor } = recordOf(item);
  const told = { ...recordOf(command), itemId: key, template: asText(recordOf(command).template) };
  const on = OUTPUTS.filter((output) => listOf(outputs).includes(output)) as Output[];
  const isPage = isKept && !standsFor && isWebPage({ command: told });
  const isItem = (told.template || isPage) && itemOf(told) === key && isTime(since) && on.length;
  return isItem ? [[key, { command: told, outputs: on, since, ...(isPage && { isLoading: true }) }]] : [];
}

const namedIn = (pairs: unknown): [string, unknown][] =>
  listOf(pairs)
    .filter(Array.isArray)
    .map(([key, value]): [string, unknown] => [asText(key), value])
    .filter(([key]) => isName(key));
