import type { CSSProperties } from 'react';
import { isPlaced, readPlacement, type Template } from '../model/templates.ts';

interface Props {
  placement: string;
  template: Template | undefined;
}

/** A tiny frame with the spot where a graphic stands in the picture. */
export function Place({ placement, template }: Props) {
  if (!isPlaced(template)) return <i className="place full" />;
  const { x, y, origin } = readPlacement(placement);
  const [down, across] = [origin.split('-')[0], origin.split('-').at(-1)];
  const left = share(x / 1920, across === 'right', across === 'center');
  const top = share(y / 1080, down === 'bottom', down === 'center');
  return <i className="place" style={{ '--x': left, '--y': top } as CSSProperties} />;
}

function share(part: number, fromEnd: boolean, fromMiddle: boolean): number {
  const place = fromMiddle ? 0.5 + part : fromEnd ? 1 - part : part;
  return Math.min(1, Math.max(0, place));
}
