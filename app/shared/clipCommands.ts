import { asText, numericReading } from './looseValues.ts';
import type { NdiVideoCommand } from './media.ts';

/** A clip whose source says nothing for so long is given up. */
export const LONGEST_SILENCE_MS = 10_000;
/** Some weeks: no timer waits for longer, and one that is told to rings at once. */
const LONGEST_SECONDS = 2_000_000;

/** Anybody may have written it, with whatever in it. */
type Clip = Partial<NdiVideoCommand>;

/** What a command does: everything but `play` and `mute` stops. */
export function clipActionOf({ action }: Clip): NdiVideoCommand['action'] {
  const named = asText(action).toLowerCase();
  return named === 'play' || named === 'mute' ? named : 'stop';
}

/** The item that a command names: what plays without a name goes by its file. Empty: none. */
export function clipIdOf(clip: Clip, itemId: unknown): string {
  const named = (asText(itemId) || asText(clip.itemId)).trim();
  return named || (clipActionOf(clip) === 'play' ? `${clip.connectionId}:${clip.path}` : '');
}

export const secondsOf = (value: unknown): number => Math.max(0, numericReading(value) || 0);

/** Seconds that a clip stays from its first picture on, where its command says so; 0: to the end of its file, and a still for good. */
export function lengthOf({ playbackDuration, duration, trimStart }: Clip): number {
  const seconds = secondsOf(playbackDuration) || Math.max(0, secondsOf(duration) - secondsOf(trimStart));
  return seconds < LONGEST_SECONDS ? seconds : 0;
}

/** The same command as players read it: they count `trimStart` in the file, whatever the clip comes from. */
export function countedInFile<Command extends Clip>(command: Command): Command {
  const { recordSource, recordStart = 0, ...rest } = command;
  if (recordSource !== true) return command;
  return { ...rest, trimStart: recordStart, playbackDuration: lengthOf(command) } as Command;
}

/** Nothing shorter is played: what has no length plays to the end of its file. */
export const SHORTEST_SECONDS = 0.1;

/** The same clip from a later second on. It still ends in time. */
export function laterBy<Command extends Clip>(seconds: number, clip: Command): Command {
  const { trimStart, recordStart, playbackDuration } = clip;
  const length = secondsOf(playbackDuration);
  return {
    ...clip,
    trimStart: secondsOf(trimStart) + seconds,
    ...(recordStart !== undefined && { recordStart: secondsOf(recordStart) + seconds }),
    ...(length > 0 && { playbackDuration: Math.max(SHORTEST_SECONDS, length - seconds) }),
  };
}

/** Clips of one group can take each other's place; empty: it belongs to none. */
export const groupOf = ({ sourceGroupId }: Clip): string => asText(sourceGroupId).trim();

/**
 * Which clips of an output a command means: those that it mutes or stops, or whose place it takes. They come in the order
 * in which they were played; what was played after a clip doesn't make room for it.
 */
export function clipsMeant(command: Clip, id: string, clips: Iterable<readonly [string, Clip]>): string[] {
  const all = [...clips];
  const ids = all.map(([each]) => each);
  const group = groupOf(command);
  const isInGroup = (at: number) => group !== '' && groupOf(all[at]![1]) === group;
  switch (clipActionOf(command)) {
    case 'play': {
      const before = ids.includes(id) ? ids.slice(0, ids.indexOf(id)) : ids;
      if (command.replaceAllOnReady === true) return before;
      const named = Array.isArray(command.replaces) ? command.replaces : [];
      return before.filter(
        (each, at) => named.includes(each) || (command.replaceGroupOnReady === true && isInGroup(at)),
      );
    }
    case 'mute':
      return ids.filter((each, at) => each === id || isInGroup(at));
    case 'stop':
      if (group) return ids.filter((_, at) => isInGroup(at));
      return id ? ids.filter((each) => each === id) : ids;
  }
}
