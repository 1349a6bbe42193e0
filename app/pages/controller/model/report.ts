import type { AirReport } from '../../../shared/protocol.ts';
import { type Air, endOf, type OnAir } from './air.ts';

/** How far the controller can trust what it holds for the air. */
export interface Knowledge {
  air: Air;
  /** When a row last went out. */
  played: Readonly<Record<string, number>>;
  /** When the event channel was last connected: what is older may have changed unheard. */
  connectedAt: number;
  /** Items whose command was heard since then. */
  heard: ReadonlySet<string>;
  /** Items that a page has shown since then. */
  seen: ReadonlySet<string>;
  /** By so much what wasn't heard may have gone on air earlier than it is held here: the memory of it came late. */
  doubt: number;
}

export interface Verdict {
  /** Shown there and unknown here: on air, so that the operator can take it out. */
  found: AirReport['graphics'];
  /** Still shown there, though it was taken out: the page slept through that. */
  overdue: AirReport['graphics'];
  /** Missing there for certain: the page was started or connected after the command. */
  resend: string[];
  /** Clips that began later than they were told to: their time counts from there on. */
  delayed: AirReport['graphics'];
  /** Nobody shows it any more. */
  gone: string[];
  /** Something is still under way: ask again in a moment. */
  unsettled: boolean;
}

/** A command needs this long at most to reach every page and come back in a report. */
export const SETTLED_MS = 1500;

/** No clip begins at the very moment of its command. */
const LATE_MS = 500;

/** The report with all its times on the reader's clock. A page that has been open since an older version tells no time. */
export function onOwnClock(report: AirReport, now: number): AirReport {
  const lead = now - (report.now || now);
  return {
    ...report,
    loadedAt: report.loadedAt + lead,
    graphics: report.graphics.map(({ command, since }) => ({ command, since: since + lead })),
  };
}

/**
 * What a render page's report means. Nothing comes back on air by it unless this controller knows that it belongs there:
 * a page that slept through an "out" must not bring its graphic back to the others.
 */
export function judge(
  { output, isPainted, graphics, loadedAt }: AirReport,
  knowledge: Knowledge,
  now: number,
): Verdict {
  const { air, played, connectedAt, heard, seen, doubt } = knowledge;
  const moving = (at = 0) => at > now - SETTLED_MS;
  const unknown = graphics.filter(({ command: { itemId } }) => !air.get(itemId)?.outputs.includes(output));
  const certain = unknown.filter(({ command }) => !moving(played[command.itemId]));
  const isOverdue = ({ command, since }: AirReport['graphics'][number]) => since < (played[command.itemId] ?? 0);

  const shown = new Set(graphics.map(({ command }) => command.itemId));
  const lacking = [...air].filter(([key, { outputs }]) => outputs.includes(output) && !shown.has(key));
  const settled = lacking.filter(([, { since }]) => !moving(since));
  const isClip = ([, { command }]: [string, OnAir]) => command.ndiVideo !== undefined;
  const cameLater = ([key, { since }]: [string, OnAir]) => loadedAt + (heard.has(key) ? 0 : doubt) > since;
  const graphicsOnly = settled.filter((item) => !isClip(item));
  const missed = graphicsOnly.filter((item) => heard.has(item[0]) || (seen.has(item[0]) && cameLater(item)));
  const unsure = graphicsOnly.filter(([key]) => !heard.has(key) && !seen.has(key));
  // A clip begins anew on all pages of its output, so only the one that counts is asked.
  const clips = isPainted ? settled.filter(isClip) : [];
  const cutOff = clips.filter((item) => cameLater(item) && (endOf(item[1]) ?? now + 1) > now);
  const over = clips.filter((item) => !cutOff.includes(item));
  const known = isPainted ? graphics.filter((graphic) => graphic.command.ndiVideo && !unknown.includes(graphic)) : [];
  // Every page has had the time to come back and tell.
  const late = connectedAt < now - 3 * SETTLED_MS;
  return {
    found: certain.filter((graphic) => !isOverdue(graphic)),
    overdue: certain.filter(isOverdue),
    delayed: known.filter(({ command, since }) => since > air.get(command.itemId)!.since + LATE_MS),
    resend: [...missed, ...cutOff].map(([key]) => key),
    gone: [...(late ? unsure : []), ...over].map(([key]) => key),
    unsettled: unknown.length > certain.length || lacking.length > settled.length || (!late && unsure.length > 0),
  };
}
