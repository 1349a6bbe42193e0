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
  const shadow = dropShadowEnabled ? (innerShadowEnabled ? 'both' : 'drop') : innerShadowEnabled ? 'inner' : 'none';
  const isBox = layer.type !== 'text';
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
      {dropShadowEnabled && (
        <>
          <Line label="Shadow">
            <LayerValue {...shown} of="dropShadowX" name="Shadow across" label="X" />
            <LayerValue {...shown} of="dropShadowY" name="Shadow down" label="Y" />
          </Line>
          <Line>
            <LayerValue {...shown} of="dropShadowBlur" name="Softness of the shadow" label="soft" />
            {isBox && <LayerValue {...shown} of="dropShadowSpread" name="Spread of the shadow" label="grow" />}
          </Line>
          <Line>
            <LayerValue {...shown} of="dropShadowOpacity" name="Opacity of the shadow" label="Opacity" />
            <LayerInk {...shown} of="dropShadowColor" name="Colour of the shadow" />
          </Line>
        </>
      )}
      {innerShadowEnabled && (
        <>
          <Line label="Inner">
            <LayerValue {...shown} of="innerShadowX" name="Inner shadow across" label="X" />
            <LayerValue {...shown} of="innerShadowY" name="Inner shadow down" label="Y" />
          </Line>
          <Line>
            <LayerValue {...shown} of="innerShadowBlur" name="Softness of the inner shadow" label="soft" />
            {isBox && <LayerValue {...shown} of="innerShadowSpread" name="Spread of the inner shadow" label="grow" />}
          </Line>
          <Line>
            <LayerValue {...shown} of="innerShadowOpacity" name="Opacity of the inner shadow" label="Opacity" />
            <LayerInk {...shown} of="innerShadowColor" name="Colour of the inner shadow" />
          </Line>
        </>
      )}
    </>
  );
}
