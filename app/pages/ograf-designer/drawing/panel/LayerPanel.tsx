/*
 * Decides what can be set for the selected layers. A single layer gets its name, a line on how far
 * a change reaches, and the fields of its type; several get only their visibility, grouping and
 * the name of their group. The state of a single layer is worked out once, at the time where the
 * timeline stands, and handed down beside the stored layer, so the fields agree on the moment they
 * show.
 */
import type { DesignerGroup, DesignerLayer } from '../../../../shared/designer/document.ts';
import { STATE_PROPERTIES } from '../../../../shared/designer/layerState.ts';
import { TYPE_NAMES } from '../../../../shared/designer/newLayer.ts';
import { plateOf, textOn } from '../../../../shared/designer/plateChoice.ts';
import { reachOf, tracksOf } from '../../../../shared/designer/tracks.ts';
import { Swatch } from '../Swatch.tsx';
import { board, change, goTo, now, partAt, selectedLayers } from '../state/board.ts';
import { groupSelected, setLayer, setLayers } from '../state/edits.ts';
import { sceneOf } from '../state/scene.ts';
import { secondsOf } from '../timeline/Ruler.tsx';
import { Effects } from './Effects.tsx';
import { Line, Switch } from './fields.tsx';
import { LayerValue, type Shown } from './LayerValue.tsx';
import { Border, Fill, TurnAndOpacity } from './looks.tsx';
import { Motion } from './Motion.tsx';
import { OpenedPlate, PlateOfText } from './Plate.tsx';
import { FootageFields, ImageFields, TemplateFields } from './sources.tsx';
import { TextLook, TextWords } from './Text.tsx';

/** What can be set of the selected layer, as it is where the timeline stands. */
export function LayerPanel() {
  const { document, time } = board.use((state) => state);
  const layers = selectedLayers();
  // At least one layer must be selected; with none, `layer` is undefined and the code below
  // throws.
  const layer = layers[0]!;
  if (layers.length > 1) return <Several layers={layers} />;
  const scene = sceneOf(document);
  // These values come from the scene's timeline and not from the stored layer, so a moving layer
  // shows where it is at `time`. The `!` relies on the scene holding each layer that can be
  // selected.
  const state = scene.layers.find(({ id }) => id === layer.id)!.timeline.stateAt(time);
  const shown = { layer, state };
  // Found only if this layer is the plate of a text. The heading then names that text, and
  // OpenedPlate takes the place of the usual fields.
  const text = textOn(document, layer);
  return (
    <>
      <h2>
        <Swatch layer={layer} />
        <input
          dir="auto"
          aria-label="Name of the layer"
          maxLength={80}
          value={layer.name}
          onChange={({ target }) => setLayer(layer.id, { name: target.value, autoName: false })}
        />
        <small dir="auto">{text ? `Plate of ${text.name}` : TYPE_NAMES[layer.type]}</small>
      </h2>
      {layer.type !== 'video' && <Reach layer={layer} />}
      {text ? <OpenedPlate {...shown} text={text} /> : <FieldsOf {...shown} />}
    </>
  );
}

/** Whether a change is for this moment, which makes the layer move. */
function Reach({ layer }: { layer: DesignerLayer }) {
  // now() is a plain read without a subscription. This line keeps up with the timeline because
  // LayerPanel subscribes to the board and renders it again.
  const { time, durations } = now();
  const tracks = tracksOf(layer, durations);
  // One property that would change just for this moment is enough for the keyframe message, even
  // if the others would change for the whole time.
  const isMoment = STATE_PROPERTIES.some((name) => reachOf(tracks, name, { time, durations }) === 'moment');
  if (!isMoment) return <p className="reach">Changes here count the whole time</p>;
  const isInHold = partAt(time, durations) === 'hold';
  return (
    <p className="reach moment">
      {isInHold ? 'What moves gets' : 'Changes set'} a keyframe at {secondsOf(time)} s
      {!isInHold && (
        <button type="button" className="link" onClick={() => goTo(durations.start)}>
          Go to Hold
        </button>
      )}
    </p>
  );
}

/**
 * Footage stops at its own fields and gets no geometry, effects or motion. A text with a plate
 * gets no border here, as Geometry gives it no size.
 */
function FieldsOf({ layer, state }: Shown) {
  const shown = { layer, state };
  if (layer.type === 'video') return <FootageFields layer={layer} />;
  const isText = layer.type === 'text';
  const isShape = layer.type === 'rect' || layer.type === 'ellipse';
  return (
    <>
      {isText && <TextWords layer={layer} />}
      {isText && <TextLook {...shown} />}
      {layer.type === 'image' && <ImageFields layer={layer} />}
      {layer.type === 'template' && <TemplateFields layer={layer} />}
      <Geometry {...shown} />
      <hr />
      {isText && <PlateOfText layer={layer} />}
      {isShape && <Fill {...shown} />}
      {!plateOf(layer) && <Border {...shown} />}
      <Effects {...shown} />
      <hr />
      <Motion {...shown} />
    </>
  );
}

function Geometry({ layer, state }: Shown) {
  const shown = { layer, state };
  return (
    <>
      <Line label="Position">
        <LayerValue {...shown} of="x" name="X" label="X" />
        <LayerValue {...shown} of="y" name="Y" label="Y" />
      </Line>
      {!plateOf(layer) && (
        <Line label="Size">
          <LayerValue {...shown} of="width" name="Width" label="W" />
          <LayerValue {...shown} of="height" name="Height" label="H" />
        </Line>
      )}
      <TurnAndOpacity {...shown} />
    </>
  );
}

/** Several at once are moved, grouped, copied and deleted; their values are their own. */
function Several({ layers }: { layers: DesignerLayer[] }) {
  const { groups } = board.use((state) => state.document);
  // The selection is a group only if it matches one exactly. With a group of a, b and c, selecting
  // a and b alone finds none: the heading says 'Together' and the button offers to group. The
  // length check is what rules out such a part of a group.
  const group = groups.find(({ ids }) => ids.length === layers.length && layers.every(({ id }) => ids.includes(id)));
  // A single hidden layer turns the switch off, so switching it on shows them all.
  const areVisible = layers.every(({ visible }) => visible);
  return (
    <>
      <h2>
        {group ? (
          <input
            dir="auto"
            aria-label="Name of the group"
            maxLength={80}
            value={group.name}
            onChange={({ target }) => nameGroup(group, target.value)}
          />
        ) : (
          'Together'
        )}
        <small>{layers.length} layers</small>
      </h2>
      <Line label="Shown">
        <Switch
          name="Shown"
          isOn={areVisible}
          set={(visible) =>
            setLayers(
              layers.map(({ id }) => id),
              { visible },
            )
          }
        />
      </Line>
      <Line>
        <button type="button" className="button" onClick={groupSelected}>
          {group ? 'Ungroup' : 'Group'} <kbd>Ctrl G</kbd>
        </button>
      </Line>
    </>
  );
}

/**
 * The group is looked up by id in the document being changed, and a new object is made for it
 * alone. The other groups and the layers are passed on as they are.
 */
const nameGroup = ({ id }: DesignerGroup, name: string) =>
  change(
    (document) => ({
      ...document,
      groups: document.groups.map((group) => (group.id === id ? { ...group, name } : group)),
    }),
    `${id} name`,
  );
