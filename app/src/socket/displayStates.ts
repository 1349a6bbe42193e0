/*
 * Turns what pages send into the states that stage timers and prompters show, stamped with their
 * audience and the server's steady clock. Prompter values and layouts are checked one by one; a
 * timer's fields pass through as they came.
 */
import type { Sent, Unread } from '../../shared/looseValues.ts';
import type { StageTimerLayout, Steering } from '../../shared/stage.ts';
import { clockNow } from '../ndi/clock.ts';
import { asText, isRecord, limited } from '../utils/looseValues.ts';

export type StageTimerState = Record<string, unknown> & { type: 'torva-stage-timer-state'; generatedAt: number };

export interface PrompterState extends Steering {
  type: 'torva-prompter-state';
  teamToken?: string;
  transport?: 'local';
  generatedAt: number;
}

/** Whom a state is for: the displays of one team, or those of this studio. */
export type Audience = { teamToken: string } | { transport: 'local' };

/** What displays count by: a countdown goes on when somebody sets the computer's clock. */
export const displayNow = () => Math.floor(clockNow());

export function stageTimerState(payload: object, audience: Audience): StageTimerState {
  // The payload is spread first, so that a page can't set its own type or time.
  return { ...payload, type: 'torva-stage-timer-state', ...audience, generatedAt: displayNow() };
}

export function prompterState(payload: Unread<Steering>, audience: Audience): PrompterState {
  // Anything falsy becomes an empty text, and longer text is cut: an owner of 100 characters keeps
  // 80.
  const text = (value: unknown, length: number) => (value ? asText(value).slice(0, length) : '');
  return {
    type: 'torva-prompter-state',
    ...audience,
    sourceId: text(payload.sourceId, 80),
    ownerId: text(payload.ownerId || payload.sourceId, 80),
    rowId: text(payload.rowId, 120),
    scrollRatio: limited(payload.scrollRatio, 0, 1, 0),
    fontSize: limited(payload.fontSize, 24, 180, 64),
    speed: limited(payload.speed, 0, 100, 50),
    running: payload.running === true,
    generatedAt: displayNow(),
  };
}

export function stageTimerLayout(payload: Sent<StageTimerLayout>): StageTimerLayout | undefined {
  if (!isRecord(payload)) return undefined;
  const layout = asText(payload.layout);
  if (layout !== 'classic' && layout !== 'production') return undefined;
  const { sizing } = payload;
  // A missing sizing becomes null, as does one that is no object.
  return { layout, sizing: typeof sizing === 'object' ? sizing : null };
}
