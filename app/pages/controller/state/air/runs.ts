import { CALL_HEADER, type Run, type Show, type TimelineStep } from '../../../../shared/show.ts';
import { request } from '../../../shared/api.ts';
import { attempt } from '../../../shared/notices.ts';
import { steady } from '../../../shared/steady.ts';
import { keyOf } from '../../model/rundown.ts';
import { desk } from '../desk.ts';
import { take } from './air.ts';
import { takeOut } from './relay.ts';

// Timelines belong to all controllers of the account: the server knows which are running.

export const startTimeline = (group: string, call?: string) =>
  attempt('The timeline did not start', async () => take(await ask('start', group, call)));

/** Stops it first: what it puts on air until then goes out with the rest. */
export const stopTimeline = (group: string, call?: string) =>
  attempt('The timeline is still running', async () => {
    take(await ask('stop', group, call));
    takeOutGroup(group, steady(), call);
  });

/** All that was on air by then: what a clip was to replace is back once that has gone. */
function takeOutGroup(group: string, then: number, call?: string): void {
  const { rows, air } = desk.get();
  const members = rows.filter(({ bucketId }) => bucketId === group).map(keyOf);
  const out = members.flatMap((key) => {
    const item = air.get(key);
    return item && item.since <= then ? { key, outputs: item.outputs } : [];
  });
  takeOut(out, call, () => takeOutGroup(group, then));
}

const ask = (what: 'start' | 'stop', group: string, call?: string) =>
  request<Show>(`/api/show/${what}`, { body: { group }, ...(call && { headers: { [CALL_HEADER]: call } }) });

/** The rows that nobody else plays. However late a busy server gives them, they are this controller's. */
export async function askForRows(step: TimelineStep): Promise<string[]> {
  const { given } = await request<{ given: string[] }>('/api/show/step', { body: step, timeout: 60_000 });
  return given;
}

/** The timeline doesn't play this row any more. */
export const leaveOut = (group: string, { id }: Run, row: string) =>
  askForRows({ group, run: id, due: [], missed: [row], late: [], isOver: false });
