import type { Air, OnAir, Output } from '../../../shared/air.ts';
import type { OutputStates } from '../../../shared/show.ts';
import type { Scene } from './scene.ts';

export const isOnAir = (air: Air, output: Output) => [...air.values()].some((item) => item.outputs.includes(output));

/** What is on air, as viewers see it: a clip is loading until its picture has come, and its time begins with that. */
export function seenIn({ air, pictures }: Pick<Scene, 'air' | 'pictures'>, key: string): OnAir | undefined {
  const item = air.get(key);
  const isAwaited = item?.command.ndiVideo && item.outputs.every((output) => pictures[output]?.awaited.includes(key));
  return isAwaited ? { ...item, isLoading: true } : item;
}

interface Known extends Pick<Scene, 'contact' | 'air' | 'pictures' | 'music'>, Pick<OutputStates, 'silent'> {
  /** It has been found out what is on air. */
  isAware: boolean;
}

/** What viewers of the output see and hear. Red is whatever the operator has to take out before it is clear. */
export function tallyOf(
  { contact, silent, isAware, air, pictures, music }: Known,
  output: Output,
  isLate: boolean,
  isHeard: boolean,
): { kind: 'air' | 'lost' | 'ground' | ''; says: string } {
  const { isPainted, hasGraphics, besides = [], ground } = pictures[output] ?? {};
  if (!contact) return { kind: 'lost', says: 'No contact' };
  if (silent.includes(output)) return { kind: 'lost', says: 'No output' };
  if (isPainted && isLate && !hasGraphics && !besides.length && !isHeard) return { kind: 'lost', says: 'Loading' };
  if (isOnAir(air, output) || hasGraphics || isHeard) return { kind: 'air', says: 'ON AIR' };
  if (besides[0]) return { kind: 'air', says: besides[0] };
  if (!isAware) return { kind: '', says: '' };
  const quiet = ground || (music[output] && 'Muted');
  return quiet ? { kind: 'ground', says: quiet } : { kind: '', says: 'Clear' };
}
