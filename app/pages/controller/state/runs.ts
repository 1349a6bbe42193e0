import { steady } from '../../shared/steady.ts';
import { keyOf } from '../model/rundown.ts';
import { rowIn } from '../model/scene.ts';
import type { Run } from '../model/timeline.ts';
import { desk } from './desk.ts';
import { socket } from './events.ts';

/** The `itemId` under which controllers tell each other which timelines they start and stop. */
const TIMELINE = 'timeline';

interface TimelineNews {
  itemId: typeof TIMELINE;
  by: string | undefined;
  group: string;
  /** Milliseconds since it was started; null: it is over. */
  age: number | null;
}

export function startTimeline(group: string): void {
  keepRun(group, { startedAt: steady(), played: [] });
  tell(group, 0);
}

export function endTimeline(group: string): void {
  keepRun(group, null);
  tell(group, null);
}

export function keepRun(group: string, run: Run | null): void {
  const { [group]: _, ...others } = desk.get().runs;
  desk.set({ runs: run ? { ...others, [group]: run } : others });
}

/** A row that went on air, by its timeline or by hand, is not played by the timeline again. */
export function markPlayed(key: string): void {
  const group = rowIn(desk.get(), key)?.bucketId;
  const run = group ? desk.get().runs[group] : undefined;
  if (run && !run.played.includes(key)) keepRun(group!, { ...run, played: [...run.played, key] });
}

function tell(group: string, age: number | null): void {
  if (socket.connected) socket.emit('template:size', { itemId: TIMELINE, by: socket.id, group, age } as TimelineNews);
}

/** Timelines run in all controllers of the account, so that each can stop them, and go on with them. */
export function followTimelines(): void {
  socket.on('template:size', ({ itemId, by, group, age }: TimelineNews) => {
    if (itemId !== TIMELINE || by === socket.id) return;
    const { rows, air } = desk.get();
    // The first of its rows may have been heard of before the timeline itself.
    const played = rows.filter((row) => row.bucketId === group && air.has(keyOf(row))).map(keyOf);
    keepRun(group, age === null ? null : { startedAt: steady() - age, played });
  });
}
