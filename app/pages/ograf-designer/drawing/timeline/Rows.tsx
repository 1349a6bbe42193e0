/*
 * Lists the document's layers and groups as timeline rows and handles selecting, unfolding, hiding
 * and reordering them. The board's document and unfolded ids become a flat list of rows, each
 * drawn by LaneRow with a curve, a film strip or a group's curves beside its name. Clicks change
 * the selection or the unfolded ids, while a drag is remembered outside the components until
 * another row takes the drop. Document layers run from back to front, and the rows show them the
 * other way round.
 */
import { Eye, EyeOff } from 'lucide-react';
import { type MouseEvent, type ReactNode, useMemo, useState } from 'react';
import { withOrder } from '../../../../shared/designer/arrange.ts';
import type {
  DesignerDocument,
  DesignerDurations,
  DesignerGroup,
  DesignerLayer,
} from '../../../../shared/designer/document.ts';
import { textOn } from '../../../../shared/designer/plateChoice.ts';
import { Swatch } from '../Swatch.tsx';
import { board, change, select } from '../state/board.ts';
import { setLayers } from '../state/edits.ts';
import { library } from '../state/library.ts';
import { FilmLane, GroupLane, Lane } from './Lane.tsx';
import type { TimeScale } from './scale.ts';
import { Values } from './Values.tsx';

interface Props {
  scale: TimeScale;
  height: number;
}

type Row = { group: DesignerGroup; layers: DesignerLayer[] } | { layer: DesignerLayer; isInside: boolean };

/** The foremost layer first; a group has a line of its own, and those of its layers below it while it is unfolded. */
function rowsOf(document: DesignerDocument, unfolded: readonly string[]): Row[] {
  // A group is told once, at its foremost layer, even if its layers are not neighbours in the
  // document. With layers a, b, c and a group of b and c, the rows are the group, then c and b if
  // it is unfolded, then a.
  const told = new Set<DesignerGroup>();
  return document.layers.toReversed().flatMap((layer): Row[] => {
    const group = document.groups.find(({ ids }) => ids.includes(layer.id));
    // A layer counts as inside through its group or, without one, through what textOn finds for
    // it; only a group can hide its row.
    const isInside = Boolean(group ?? textOn(document, layer));
    const own: Row[] = !group || unfolded.includes(group.id) ? [{ layer, isInside }] : [];
    if (!group || told.has(group)) return own;
    told.add(group);
    return [{ group, layers: document.layers.filter(({ id }) => group.ids.includes(id)) }, ...own];
  });
}

export function Rows({ scale: latest, height }: Props) {
  const document = board.use((state) => state.document);
  const unfolded = board.use((state) => state.unfolded);
  const { durations } = document;
  const { width, folded, perSecond } = latest;
  // Timeline makes a new scale at each render. Keeping the old object until one of these values
  // changes lets the memoised lanes skip drawing. Whatever else xOf or timeAt comes to depend on
  // must join this list, or the lanes would go on with an outdated scale.
  const scale = useMemo(() => latest, [width, folded, perSecond, durations]);
  const rows = useMemo(() => rowsOf(document, unfolded), [document, unfolded]);
  const lane = { scale, height, durations };
  return (
    <ol className="lanes">
      {rows.map((row) =>
        'group' in row ? (
          <GroupRow key={row.group.id} {...row} {...lane} />
        ) : (
          <LayerRow key={row.layer.id} {...row} {...lane} />
        ),
      )}
      {!rows.length && <li className="none">Each layer gets a line here: how it comes in, stays and leaves.</li>}
    </ol>
  );
}

/** A click selects; one more shows what is inside, or folds it again. */
function choose({ shiftKey }: MouseEvent, ids: readonly string[], name: string): void {
  const { selected, unfolded } = board.get();
  // Only a plain click on exactly the current selection folds or unfolds. With a and b selected, a
  // click on a leaves just a selected, and the next click opens it. With shift, a line that is
  // wholly selected is taken out, and otherwise its ids are added.
  const isIn = ids.every((id) => selected.includes(id));
  if (shiftKey) select(...(isIn ? selected.filter((id) => !ids.includes(id)) : [...selected, ...ids]));
  else if (!isIn || selected.length > ids.length) select(...ids);
  else {
    const isOpen = unfolded.includes(name);
    board.set({ unfolded: isOpen ? unfolded.filter((each) => each !== name) : [...unfolded, name] });
  }
}

interface LineProps {
  ids: readonly string[];
  isShown: boolean;
  className: string;
  about: ReactNode;
  /** What opens with another click. */
  name: string;
  children: ReactNode;
}

/**
 * The ids of the row being dragged, set by that row and read by the one it is dropped on. Rows are
 * separate components, so this lives outside them.
 */
let dragged: readonly string[] = [];
type Side = 'above' | 'below';

/** Puts the dragged layers above or below the line of others; what is above is in front. */
function drop(ids: readonly string[], side: Side): void {
  change((document) => {
    // The lowest index is the rearmost layer of the target row. Dropping below it means going in
    // front of the nearest layer further back that is not dragged itself, or passing null if there
    // is none. With layers a, b, c, dropping c below b finds b at 1 and passes a.
    const lowest = document.layers.findIndex(({ id }) => ids.includes(id));
    const behind = document.layers.slice(0, lowest).findLast(({ id }) => !dragged.includes(id));
    return withOrder(document, dragged, side === 'above' ? ids.at(-1)! : (behind?.id ?? null));
  });
}

function LaneRow({ ids, isShown, className, about, name, children }: LineProps) {
  // One selected or lit layer is enough to mark a group's line, whereas choose asks for all of
  // them. A click on such a half-selected group therefore selects the whole of it first.
  const isSelected = board.use(({ selected, lit }) => ids.some((id) => selected.includes(id) || lit.includes(id)));
  const [side, setSide] = useState<Side | null>(null);
  const Sign = isShown ? Eye : EyeOff;
  return (
    <li
      className={`lane ${className} ${isSelected ? 'selected' : ''} ${isShown ? '' : 'hidden'} ${side ?? ''}`}
      onDragOver={(event) => {
        // Without this the browser refuses the drop, and onDrop would not run.
        event.preventDefault();
        const { top, height } = event.currentTarget.getBoundingClientRect();
        setSide(event.clientY - top < height / 2 ? 'above' : 'below');
      }}
      onDragLeave={() => setSide(null)}
      onDrop={(event) => {
        event.preventDefault();
        setSide(null);
        // The side still comes from the render this handler belongs to, so resetting the state
        // just before does not lose it.
        drop(ids, side ?? 'above');
      }}
    >
      <div className="who">
        <button
          type="button"
          className="eye"
          aria-label={isShown ? 'Hide' : 'Show'}
          onClick={() => setLayers(ids, { visible: !isShown })}
        >
          <Sign />
        </button>
        <button
          type="button"
          className="what"
          draggable
          aria-pressed={isSelected}
          onDragStart={() => {
            dragged = ids;
          }}
          onClick={(event) => choose(event, ids, name)}
        >
          {about}
        </button>
      </div>
      <svg aria-hidden="true">{children}</svg>
    </li>
  );
}

type LaneShape = Props & { durations: DesignerDurations };

function LayerRow({ layer, isInside, ...lane }: LaneShape & { layer: DesignerLayer; isInside: boolean }) {
  const isAtFault = library.use(({ refusal }) => refusal?.layers.includes(layer.id) ?? false);
  // An unfolded layer shows its values only while it is selected too, so several can be unfolded
  // without all being open.
  const isOpen = board.use(({ unfolded, selected }) => unfolded.includes(layer.id) && selected.includes(layer.id));
  return (
    <>
      <LaneRow
        ids={[layer.id]}
        name={layer.id}
        isShown={layer.visible}
        className={`${isInside ? 'inside' : ''} ${layer.type === 'video' ? 'footage' : ''}`}
        about={
          <>
            <Swatch layer={layer} />
            <span dir="auto">{layer.name}</span>
            {(layer.editableField || isAtFault) && (
              <em className={isAtFault ? 'fault' : ''}>{`${isAtFault ? '▲ ' : ''}${layer.fieldName}`}</em>
            )}
          </>
        }
      >
        {layer.type === 'video' ? <FilmLane layer={layer} {...lane} /> : <Lane layer={layer} {...lane} />}
      </LaneRow>
      {isOpen && <Values layer={layer} {...lane} height={lane.height * 1.55} />}
    </>
  );
}

/**
 * The eye stands open while at least one layer is visible, and a click gives all of them the same
 * state. With one of three visible, the first click hides the group and the next shows all three.
 */
function GroupRow({ group, layers, ...lane }: LaneShape & { group: DesignerGroup; layers: DesignerLayer[] }) {
  return (
    <LaneRow
      ids={layers.map(({ id }) => id)}
      name={group.id}
      isShown={layers.some(({ visible }) => visible)}
      className="group"
      about={
        <>
          <span dir="auto">{group.name}</span>
          <small>{layers.length} layers</small>
        </>
      }
    >
      <GroupLane layers={layers} {...lane} />
    </LaneRow>
  );
}
