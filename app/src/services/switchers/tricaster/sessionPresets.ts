/*
 * Lists the presets saved in a session by asking a separate reader process and shaping its answer
 * into states. After a quick check of whether shares are possible at all, one reader is started
 * for each call, asked once and killed, whatever the outcome. A time limit covers the wait for its
 * answer.
 */
import { once } from 'node:events';
import type { PipState } from '../../../../shared/switchers.ts';
import { startHelper } from '../../../platform/startHelper.ts';
import { thumbnailUrlOf } from './pipStates.ts';
import type { SessionPreset } from './sessionPreset.ts';
import { canHaveShares, type ShareOwner } from './shares.ts';

/** What the reader is asked, and what it answers. */
export interface SessionPlace extends ShareOwner {
  session: string;
}
export type SessionReading = { presets: StoredPreset[] } | { error: string };
/**
 * `index` is the number in the preset's file name, `picture` the name of the image beside it.
 */
export type StoredPreset = SessionPreset & { output: string; index: number; picture: string };

const READER = new URL('./session-presets-worker.ts', import.meta.url);
const LIMIT_MS = 5000;

/** The compositions saved in the TriCaster's current session, which lies on one of its shares. */
export async function discoverSessionPipStates(
  { id, url, unknown_here }: ShareOwner & { id: number },
  session: string,
  limit = AbortSignal.timeout(LIMIT_MS),
): Promise<PipState[]> {
  // The session must be a single folder name, as it becomes part of a path.
  if (!session || /[\\/]/.test(session) || !(await canHaveShares())) return [];
  const presets = await readPresets({ url, unknown_here, session }, limit);
  return presets.map(({ output, index, picture, label, ...preset }) => {
    // The path as the TriCaster itself would write it, not the one under which this computer reads
    // the share.
    const thumbnailPath = `D:\\Sessions\\${session}\\presets\\${output}\\${picture}`;
    return {
      id: `${output}:emem:${index}`,
      output,
      index,
      outputLabel: output.toUpperCase(),
      recallShortcut: 'load_from_emem',
      label: label || `Preset ${index + 1}`,
      ...preset,
      thumbnailPath,
      thumbnailUrl: thumbnailUrlOf(id, output, index, thumbnailPath),
    };
  });
}

/** A share that hangs can't be left alone within a process, only together with it. */
async function readPresets(place: SessionPlace, limit: AbortSignal): Promise<StoredPreset[]> {
  const reader = startHelper(READER, { name: 'TriCaster session' });
  try {
    reader.send(place);
    // Listening after sending is soon enough: a message can't be delivered before this code yields
    // at the `await`.
    const answered = once(reader, 'message', { signal: limit });
    const [reading] = (await answered) as [SessionReading];
    // Errors cross between the processes as text only, so they are raised anew here.
    if ('error' in reading) throw new Error(reading.error);
    return reading.presets;
  } finally {
    reader.kill('SIGKILL');
  }
}
