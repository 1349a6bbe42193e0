/*
 * Edits the bond between a text and the rectangle that grows with it. The settings of the bond,
 * such as padding, widths and what it follows, are kept in the dynamicBackground of the text,
 * while colours, border and opening belong to the rectangle. So the panel of the text chooses a
 * plate and sets its measures, and the panel of the rectangle is given the text as well, to write
 * the sides from which it opens.
 */
import { hasRoom } from '../../../../shared/designer/arrange.ts';
import type { DesignerDocument, DesignerLayer, DynamicBackground } from '../../../../shared/designer/document.ts';
import {
  plateOf,
  textOn,
  withNewPlate,
  withoutPlate,
  withPlate,
  withPlateSettings,
} from '../../../../shared/designer/plateChoice.ts';
import { board, change } from '../state/board.ts';
import { changePlates } from '../state/edits.ts';
import { Effects } from './Effects.tsx';
import { Figure, Line, Pick, Sides } from './fields.tsx';
import { LayerValue, type Shown } from './LayerValue.tsx';
import { Border, Fill, TurnAndOpacity } from './looks.tsx';
import { Motion } from './Motion.tsx';

/**
 * The label carries the text's id and the names of the settings: paddingX on a text t1 gives 't1
 * plate paddingX'.
 */
const setPlate = (text: DesignerLayer, settings: Partial<DynamicBackground>) =>
  change((document) => withPlateSettings(document, text.id, settings), `${text.id} plate ${Object.keys(settings)}`);

/** How narrow or how wide a plate gets. Its other end makes room, from where it was before the typing. */
function setWidth({ id }: DesignerLayer, end: 'minWidth' | 'maxWidth', width: number): void {
  const edit = (document: DesignerDocument) => {
    // The text must have a plate already. Its widths are read from the document being changed and
    // not from the one last rendered.
    const before = document.layers.find((layer) => layer.id === id)!.dynamicBackground!;
    // Keeps the narrowest width from passing the widest. From 200 to 600, a widest of 150 gives
    // 150 to 150, and a narrowest of 800 gives 800 to 800.
    const minWidth = end === 'minWidth' ? width : Math.min(width, before.minWidth);
    const maxWidth = end === 'maxWidth' ? width : Math.max(width, before.maxWidth);
    return withPlateSettings(document, id, { minWidth, maxWidth });
  };
  change(edit, `${id} plate ${end}`);
}

const OVERFLOWS = [
  ['auto-fit', 'Shrink'],
  ['wrap', 'As typed'],
  ['ellipsis', 'Cut …'],
] as const;

/** The rectangle that grows with a text. */
export function PlateOfText({ layer }: { layer: DesignerLayer }) {
  const document = board.use((state) => state.document);
  // A rectangle can be chosen if it is the plate of no text or already of this one. `includes`
  // compares by identity, so `layer` has to be the object from this same document and not a copy.
  const free = document.layers.filter(
    (each) => each.type === 'rect' && [undefined, layer].includes(textOn(document, each)),
  );
  const own = plateOf(layer);
  // A new plate is another layer, so it is offered only while the document has room, and only to a
  // text without one.
  const choices = [
    ['', 'none'] as const,
    ...(own || !hasRoom(document) ? [] : [['new', 'New plate'] as const]),
    ...free.map(({ id, name }) => [id, name] as const),
  ];
  const choose = (chosen: string) =>
    changePlates((before) => {
      // The two special choices are dealt with before the search by id, since neither is the id of
      // a layer and the `!` would pass undefined on to withPlate.
      if (!chosen) return withoutPlate(before, layer.id);
      if (chosen === 'new') return withNewPlate(before, layer);
      return withPlate(before, layer, before.layers.find(({ id }) => id === chosen)!);
    });
  return (
    <>
      <Line label="Plate">
        <Pick name="Plate" value={own} choices={choices} set={choose} />
      </Line>
      {own && <PlateSettings text={layer} plate={layer.dynamicBackground!} />}
    </>
  );
}

/**
 * The two widths go through setWidth, which keeps them in order; the other settings depend on
 * nothing else and are written directly.
 */
function PlateSettings({ text, plate }: { text: DesignerLayer; plate: DynamicBackground }) {
  const { paddingX, paddingY, minWidth, maxWidth, minHeight, overflow } = plate;
  const set = (settings: Partial<DynamicBackground>) => setPlate(text, settings);
  return (
    <>
      <Line label="Padding">
        <Figure name="Padding across" label="X" value={paddingX} range={[0, 500]} set={(x) => set({ paddingX: x })} />
        <Figure name="Padding down" label="Y" value={paddingY} range={[0, 500]} set={(y) => set({ paddingY: y })} />
      </Line>
      <Line label="Width">
        <Figure
          name="Narrowest"
          label="from"
          value={minWidth}
          range={[1, 10_000]}
          set={(width) => setWidth(text, 'minWidth', width)}
        />
        <Figure
          name="Widest"
          label="to"
          value={maxWidth}
          range={[1, 10_000]}
          set={(width) => setWidth(text, 'maxWidth', width)}
        />
      </Line>
      <Line label="Height">
        <Figure
          name="Lowest"
          label="from"
          value={minHeight}
          range={[1, 10_000]}
          set={(height) => set({ minHeight: height })}
        />
      </Line>
      <Line label="Too long">
        <Sides name="Too long" value={overflow} choices={OVERFLOWS} set={(way) => set({ overflow: way })} />
      </Line>
      <Follows text={text} plate={plate} />
    </>
  );
}

/** The plate after which this one stands, and on which side of it. */
function Follows({ text, plate }: { text: DesignerLayer; plate: DynamicBackground }) {
  const document = board.use((state) => state.document);
  const others = document.layers.filter((each) => plateOf(each) && each !== text);
  // A text may name a plate that is not among the layers; the filter drops it, whatever the `!`
  // says to the compiler.
  const plates = others.map((each) => document.layers.find(({ id }) => id === plateOf(each))!).filter(Boolean);
  // One choice carries both axis and target: 'y abc' stands below plate abc, 'x abc' beside it.
  // The value of the Pick has to be put together in the same form to be found among them.
  const choices = plates.flatMap(({ id, name }) => [
    [`y ${id}`, `${name}, below`] as const,
    [`x ${id}`, `${name}, beside`] as const,
  ]);
  const { flowAfterTargetId, flowAxis, flowGap } = plate;
  const choose = (chosen: string) => {
    // Only the first space parts axis from id; joining the rest restores an id that has spaces
    // itself, so 'y a b' gives the id 'a b'.
    const [axis, ...id] = chosen.split(' ');
    setPlate(text, { flowAfterTargetId: id.join(' '), flowAxis: axis === 'y' ? 'y' : 'x' });
  };
  if (!plates.length) return null;
  return (
    <Line label="Follows">
      <Pick
        name="Follows"
        value={flowAfterTargetId && `${flowAxis} ${flowAfterTargetId}`}
        choices={[['', 'nothing'], ...choices]}
        set={choose}
      />
      {flowAfterTargetId && (
        <Figure
          name="Distance"
          label="gap"
          value={flowGap}
          range={[-2000, 2000]}
          set={(gap) => setPlate(text, { flowGap: gap })}
        />
      )}
    </Line>
  );
}

const ACROSS = [
  ['left', 'Left'],
  ['center', 'Centre'],
  ['right', 'Right'],
] as const;
const DOWN = [
  ['top', 'Top'],
  ['center', 'Centre'],
  ['bottom', 'Bottom'],
] as const;

/** The plate itself: how far it is open, and what it looks like. Its text decides on the rest. */
export function OpenedPlate({ layer, state, text }: Shown & { text: DesignerLayer }) {
  // `shown` is the rectangle, so the fields that get it write to the rectangle, while setPlate
  // writes to the text.
  const shown = { layer, state };
  // Relies on `text` being the one whose plate this is, as found by textOn in LayerPanel. While no
  // side is set to open from, its anchor is shown as the choice.
  const { plateOriginX, plateOriginY, anchor } = text.dynamicBackground!;
  return (
    <>
      <Line label="Open">
        <LayerValue {...shown} of="plateWidthScale" name="Open across" label="W" unit="%" />
        <LayerValue {...shown} of="plateHeightScale" name="Open down" label="H" unit="%" />
      </Line>
      <Line label="From">
        <Sides
          name="From which side"
          value={plateOriginX || anchor}
          choices={ACROSS}
          set={(side) => setPlate(text, { plateOriginX: side })}
        />
      </Line>
      <Line>
        <Sides
          name="From which edge"
          value={plateOriginY}
          choices={DOWN}
          set={(edge) => setPlate(text, { plateOriginY: edge })}
        />
      </Line>
      <hr />
      <Fill {...shown} />
      <Border {...shown} />
      <TurnAndOpacity {...shown} />
      <Effects {...shown} />
      <hr />
      <Motion {...shown} />
    </>
  );
}
