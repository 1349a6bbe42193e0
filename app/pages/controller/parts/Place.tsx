import type { CSSProperties } from 'react';
import { isMovedAsWhole, isPlaced, spotOf } from '../model/placement.ts';
import type { Template } from '../model/templates.ts';

interface Props {
  placement: string;
  template: Template | undefined;
}

/** A tiny frame with the spot where a graphic stands in the picture. */
export function Place({ placement, template }: Props) {
  if (!isPlaced(template) || isMovedAsWhole(template)) return <i className="place full" />;
  const { x, y } = spotOf(placement);
  return <i className="place" style={{ '--x': x, '--y': y } as CSSProperties} />;
}
