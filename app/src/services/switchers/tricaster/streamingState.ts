/*
 * Finds out from the switcher's shortcut states whether a stream is running: the tags are narrowed
 * down to the streaming controls, and one active value among these is enough for true.
 */
import { type Tag, tagsIn } from './tags.ts';

const NAMES = ['stream', 'streaming', 'streaming_active', 'streaming_state', 'streaming_toggle'];
const ACTIVE = ['1', 'true', 'on', 'active', 'streaming'];

/** Whether the TriCaster sends its stream; null when its controls don't say. */
export function parseStreamingActive(xml: string): boolean | null {
  const states = tagsIn(xml).filter(({ name, isEnd }) => name === 'shortcut_state' && !isEnd);
  const values = states.flatMap(streamingValue);
  return values.length === 0 ? null : values.some((value) => ACTIVE.includes(value.trim().toLowerCase()));
}

/** Here, some models use single quotes. */
function streamingValue({ raw, text }: Tag): string | [] {
  // Text after the tag is cut off, so that a name= or value= in it can't count as an attribute.
  const tag = raw.slice(0, raw.length - text.length);
  const pairs = [...tag.matchAll(/(?<=\s)(name|value)\s*=\s*(?:"([^"]*)"|'([^']*)')/gi)];
  const named = pairs.findIndex(
    ([, key, double, single]) => /^name$/i.test(key!) && NAMES.includes((double ?? single!).toLowerCase()),
  );
  if (named < 0) return [];
  const [, , double, single] = pairs.slice(named).find(([, key]) => /^value$/i.test(key!)) ?? [];
  return double ?? single ?? [];
}
