import type { DesignerLayer } from '../../../shared/designer/document.ts';
import { iconOf } from './icons.ts';

/** What a layer is, at a glance: its colour, or the sign of its kind. */
export function Swatch({ layer }: { layer: DesignerLayer }) {
  const { type, states } = layer;
  if (type === 'text') return <span className="swatch">T</span>;
  if (type === 'rect' || type === 'ellipse') {
    return (
      <span className={`swatch ${type}`}>
        <i style={{ background: states.hold.fill }} />
      </span>
    );
  }
  const Icon = iconOf(type);
  return (
    <span className="swatch">
      <Icon />
    </span>
  );
}
