/*
 * Lays out the lines for a layer's turn, opacity, fill and border. Each gets the layer with its
 * state as `shown` and passes it on whole to the controls, naming in `of` the value that is to be
 * edited. The fill can also be typed as a code, which takes its own way through `setFill`.
 */
import { isColour } from '../../../../shared/designer/layerState.ts';
import { setValues } from '../state/edits.ts';
import { Line } from './fields.tsx';
import { LayerInk, LayerValue, type Shown } from './LayerValue.tsx';

export const TurnAndOpacity = (shown: Shown) => (
  <Line>
    <LayerValue {...shown} of="rotation" name="Turn" label="Turn" unit="°" />
    <LayerValue {...shown} of="opacity" name="Opacity" label="Opacity" />
  </Line>
);

/**
 * The code field keeps its own text while one types. Its key is the fill, so a fill changed
 * elsewhere, by the ink beside it for example, makes a new field that begins with the new code.
 */
export const Fill = (shown: Shown) => (
  <Line label="Fill">
    <input
      className="input code"
      aria-label="Colour as a code"
      key={shown.state.fill}
      defaultValue={shown.state.fill}
      onFocus={({ target }) => target.select()}
      onBlur={({ target }) => setFill(shown, target.value)}
      onKeyDown={({ key, currentTarget }) => key === 'Enter' && setFill(shown, currentTarget.value)}
    />
    <LayerInk {...shown} of="fill" name="Fill" />
  </Line>
);

/**
 * A text gets the line for corners only while its border is wider than 0.
 */
export const Border = (shown: Shown) => (
  <>
    <Line label="Border">
      <LayerValue {...shown} of="strokeWidth" name="Width of the border" />
      <LayerInk {...shown} of="stroke" name="Colour of the border" />
    </Line>
    {(shown.layer.type !== 'text' || shown.state.strokeWidth > 0) && (
      <Line label="Corners">
        <LayerValue {...shown} of="roundness" name="Round corners" label="Round" />
      </Line>
    )}
  </>
);

/**
 * Puts the missing # before exactly six hex digits: " FF8800 " becomes "#ff8800", while "#ff8800"
 * stays as it is. What `isColour` then refuses doesn't reach the drawing.
 */
function setFill({ layer }: Shown, typed: string): void {
  const code = typed
    .trim()
    .replace(/^(?=[0-9a-f]{6}$)/i, '#')
    .toLowerCase();
  if (isColour(code)) setValues(layer.id, { fill: code });
}
