/*
 * Draws the settings of the graphic as a whole: its title, the lengths of its three parts and
 * where it stands. They are read from the board's document and written back through setDocument,
 * except for the lengths, which go through withDurations. The position fields know nothing of the
 * board; they take a placement and its setters as props, so they can serve another placement too.
 */
import type { DesignerPlacement, Segment } from '../../../../shared/designer/document.ts';
import { withDurations } from '../../../../shared/designer/durations.ts';
import { board, change } from '../state/board.ts';
import { setDocument } from '../state/edits.ts';
import { placementFrom, placementOf } from '../state/placement.ts';
import { Figure, Line, Pick } from './fields.tsx';
import { Title } from './Title.tsx';

const PARTS: [Segment, string][] = [
  ['start', 'Start'],
  ['hold', 'Hold'],
  ['end', 'End'],
];

/** The graphic as a whole, while no layer is selected. */
export function GraphicPanel() {
  const document = board.use((state) => state.document);
  const { name, description, durations } = document;
  return (
    <>
      <h2>
        <span dir="auto">{name || 'New graphic'}</span>
        <small>1920 × 1080</small>
      </h2>
      <Title name={name} description={description} write={setDocument} />
      <hr />
      {PARTS.map(([part, words]) => (
        <Line key={part} label={words}>
          <Figure
            name={`Length of ${words}`}
            value={durations[part] / 1000}
            range={[0, 600]}
            places={2}
            unit=" s"
            set={(seconds) => setLength(part, Math.round(seconds * 1000))}
          />
        </Line>
      ))}
      <p className="note">On air it leaves after Start and Hold, unless its row has another length.</p>
      <hr />
      <Placement
        placement={placementOf(document)}
        set={(placement) => setDocument({ sourcePlacement: placement })}
        setCorner={(corner) => setDocument({ sourcePlacement: placementFrom(corner, document) })}
      />
    </>
  );
}

/**
 * Lengths are kept in milliseconds but typed in seconds: 1.25 arrives here as 1250, rounded by the
 * caller so that no fraction is stored. withDurations gets all three lengths, the other two as
 * they are in the document being changed.
 */
function setLength(part: Segment, length: number): void {
  change((document) => withDurations(document, { ...document.durations, [part]: length }), `length of ${part}`);
}

const ORIGINS = [
  ['top-left', 'Top left'],
  ['top-right', 'Top right'],
  ['bottom-left', 'Bottom left'],
  ['bottom-right', 'Bottom right'],
  ['center', 'Centre'],
] as const;

interface PlacementProps {
  placement: DesignerPlacement;
  set: (placement: DesignerPlacement) => void;
  setCorner?: (corner: DesignerPlacement['origin']) => void;
}

/** The corner, and how far from it. */
export function Placement({ placement, set, setCorner }: PlacementProps) {
  const { x, y, origin } = placement;
  // Without setCorner the distances stay and only the corner changes: 100 and 50 from the top left
  // become 100 and 50 from the bottom right. GraphicPanel passes its own setCorner, where
  // placementFrom works out the placement from the new corner and the document.
  const choose = setCorner ?? ((corner) => set({ ...placement, origin: corner }));
  const range = [-10_000, 10_000] as const;
  return (
    <Line label="Position">
      <Pick name="Corner" value={origin} choices={ORIGINS} set={choose} />
      <Figure name="Position across" value={x} range={range} set={(across) => set({ ...placement, x: across })} />
      <Figure name="Position down" value={y} range={range} set={(down) => set({ ...placement, y: down })} />
    </Line>
  );
}
