/*
 * Draws the controls for a layer's shadows and its soft edge. What they show is read from the
 * state passed in, and changes go out through setValues or the value fields, so nothing is held
 * here. The softness row and the rows of a shadow appear only while that effect is on.
 */
import type { DesignerLayerState } from '../../../../shared/designer/layerState.ts';
import { setValues } from '../state/edits.ts';
import { Line, Pick } from './fields.tsx';
import { LayerInk, LayerValue, type Shown } from './LayerValue.tsx';

const SHADOWS = [
  ['none', 'No shadow'],
  ['drop', 'Shadow'],
  ['inner', 'Inner shadow'],
  ['both', 'Both shadows'],
] as const;

const EDGES: readonly (readonly [DesignerLayerState['fadeDirection'], string])[] = [
  ['none', 'Sharp edge'],
  ['left', 'Soft left'],
  ['right', 'Soft right'],
  ['top', 'Soft top'],
  ['bottom', 'Soft bottom'],
  ['horizontal', 'Soft sides'],
  ['vertical', 'Soft top, bottom'],
];

export function Effects({ layer, state }: Shown) {
  const shown = { layer, state };
  const { dropShadowEnabled, innerShadowEnabled, fadeDirection } = state;
  // Two independent flags are folded into one choice: both on gives 'both', inner alone gives
  // 'inner'. The Pick below unfolds the choice and writes both flags at once, so going from
  // 'inner' to 'drop' also turns the inner shadow off.
  const shadow = dropShadowEnabled ? (innerShadowEnabled ? 'both' : 'drop') : innerShadowEnabled ? 'inner' : 'none';
  return (
    <>
      <Line label="Effects">
        <Pick
          name="Shadow"
          value={shadow}
          choices={SHADOWS}
          set={(kind) =>
            setValues(layer.id, {
              dropShadowEnabled: kind === 'drop' || kind === 'both',
              innerShadowEnabled: kind === 'inner' || kind === 'both',
            })
          }
        />
        <Pick
          name="Edge"
          value={fadeDirection}
          choices={EDGES}
          set={(direction) => setValues(layer.id, { fadeDirection: direction })}
        />
      </Line>
      {fadeDirection !== 'none' && (
        <Line label="Soft">
          <LayerValue {...shown} of="fadeAmount" name="How soft the edge is" label="part" unit="%" />
        </Line>
      )}
      {dropShadowEnabled && <Shadow {...shown} kind="drop" />}
      {innerShadowEnabled && <Shadow {...shown} kind="inner" />}
    </>
  );
}

const SHADOW_NAMES = { drop: ['Shadow', 'shadow'], inner: ['Inner', 'inner shadow'] } as const;

/**
 * Property names are built from `kind`: 'drop' with X gives dropShadowX. A new kind in
 * SHADOW_NAMES therefore needs all six properties in the layer state: X, Y, Blur, Spread, Opacity
 * and Color. Text layers get no field for the spread.
 */
function Shadow({ kind, ...shown }: Shown & { kind: keyof typeof SHADOW_NAMES }) {
  const [label, name] = SHADOW_NAMES[kind];
  return (
    <>
      <Line label={label}>
        <LayerValue {...shown} of={`${kind}ShadowX`} name={`Place of the ${name} across`} label="X" />
        <LayerValue {...shown} of={`${kind}ShadowY`} name={`Place of the ${name} down`} label="Y" />
      </Line>
      <Line>
        <LayerValue {...shown} of={`${kind}ShadowBlur`} name={`Softness of the ${name}`} label="soft" />
        {shown.layer.type !== 'text' && (
          <LayerValue {...shown} of={`${kind}ShadowSpread`} name={`Spread of the ${name}`} label="grow" />
        )}
      </Line>
      <Line>
        <LayerValue {...shown} of={`${kind}ShadowOpacity`} name={`Opacity of the ${name}`} label="Opacity" />
        <LayerInk {...shown} of={`${kind}ShadowColor`} name={`Colour of the ${name}`} />
      </Line>
    </>
  );
}
