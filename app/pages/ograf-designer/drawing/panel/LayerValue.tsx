import type { DesignerLayer } from '../../../../shared/designer/document.ts';
import { type DesignerLayerState, LAYER_STATE, type StateProperty } from '../../../../shared/designer/layerState.ts';
import { isSameTime, reachOf, tracksOf } from '../../../../shared/designer/tracks.ts';
import { board } from '../state/board.ts';
import { setValues, toggleKeys } from '../state/edits.ts';
import { Figure, Ink } from './fields.tsx';

/** The layer that the panel shows, and how it is where the timeline stands. */
export interface Shown {
  layer: DesignerLayer;
  state: DesignerLayerState;
}

type NumberName = { [Name in StateProperty]: DesignerLayerState[Name] extends number ? Name : never }[StateProperty];
type ColourName = 'fill' | 'stroke' | 'dropShadowColor' | 'innerShadowColor';

interface Props extends Shown {
  of: NumberName;
  name: string;
  label?: string;
  unit?: string;
}

/** A number of the layer, with the mark of its keyframes. */
export function LayerValue({ layer, state, of, name, label, unit }: Props) {
  const { range } = LAYER_STATE[of];
  return (
    <Figure
      name={name}
      {...(label === undefined ? {} : { label })}
      {...(unit === undefined ? {} : { unit })}
      value={state[of]}
      range={range!}
      set={(value) => setValues(layer.id, { [of]: value })}
      pressK={() => toggleKeys(layer.id, [of])}
    >
      <KeyMark layer={layer} name={of} />
    </Figure>
  );
}

interface InkProps extends Shown {
  of: ColourName;
  name: string;
}

export function LayerInk({ layer, state, of, name }: InkProps) {
  return <Ink name={name} value={state[of]} set={(colour) => setValues(layer.id, { [of]: colour })} />;
}

const MARKS = {
  here: 'Remove the keyframe',
  next: 'Set a keyframe, as any change here does',
  elsewhere: 'Set a keyframe',
  none: 'Let it move: set a keyframe',
};

/** ◆ a keyframe here, ◇ one that a change will set, or elsewhere; for what never moves only a shadow of one. */
function KeyMark({ layer, name }: { layer: DesignerLayer; name: StateProperty }) {
  const { time, document } = board.use((state) => state);
  const { durations } = document;
  const tracks = tracksOf(layer, durations);
  const keys = tracks.get(name) ?? [];
  const isNext = reachOf(tracks, name, { time, durations }) === 'moment';
  const isHere = keys.some((key) => isSameTime(key.time, time));
  const mark = isHere ? 'here' : isNext ? 'next' : keys.length ? 'elsewhere' : 'none';
  return (
    <button
      type="button"
      className={`mark ${mark}`}
      // From one number the next is reached; K does the same in the number.
      tabIndex={-1}
      title={MARKS[mark]}
      aria-label={MARKS[mark]}
      onClick={() => toggleKeys(layer.id, [name])}
    />
  );
}
