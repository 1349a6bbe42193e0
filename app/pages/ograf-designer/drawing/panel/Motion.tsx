/*
 * Draws how a layer moves: the easing between its keyframes, the way a text arrives, and motion
 * blur. Easing is kept on the key that begins a stretch, so the curve controls first work out
 * which keys are meant, show the curve these share, and write a new one back to the meant keys.
 * The arrival of a text needs both a setting on the layer and keyframes of textProgress, and
 * choosing one sees to both.
 */
import { withChanged } from '../../../../shared/designer/arrange.ts';
import { DEFAULT_EASING, type DesignerLayer, type Easing } from '../../../../shared/designer/document.ts';
import type { StateProperty } from '../../../../shared/designer/layerState.ts';
import { comingAndGoing } from '../../../../shared/designer/newLayer.ts';
import type { TextAnimation } from '../../../../shared/designer/textAnimation.ts';
import { isSameTime, type Key, tracksOf, withKeys } from '../../../../shared/designer/tracks.ts';
import { board, change, partAt } from '../state/board.ts';
import { setLayer } from '../state/edits.ts';
import { Figure, Line, Sides, Switch } from './fields.tsx';
import { LayerValue, type Shown } from './LayerValue.tsx';

/**
 * The numbers are x and y of the two control points of a cubic Bézier curve from 0, 0 to 1, 1, as
 * in CSS, so [0, 0, 1, 1] is a straight line.
 */
const CURVES: readonly (readonly [name: string, curve: Readonly<Easing>])[] = [
  ['Lands softly', DEFAULT_EASING],
  ['Even', [0, 0, 1, 1]],
  ['Speeds up', [0.55, 0, 1, 0.45]],
  ['Slows down', [0, 0.55, 0.45, 1]],
  ['Speeds up, slows down', [0.65, 0, 0.35, 1]],
];

const ARRIVALS = [
  ['whole', 'Whole'],
  ['word', 'By word'],
  ['letter', 'By letter'],
] as const;

/**
 * The match is exact: once 0.65 is set to 0.66 the curve is no longer a known one, and its points
 * are shown for editing.
 */
const isSameCurve = (one: Readonly<Easing>, other: Readonly<Easing>) => one.every((point, i) => point === other[i]);

/** How a layer moves. */
export function Motion({ layer, state }: Shown) {
  return (
    <>
      <Curves layer={layer} />
      {layer.type === 'text' && <Arrival layer={layer} state={state} />}
      <Line label="Blur">
        <Switch name="Blur" isOn={layer.motionBlur} set={(motionBlur) => setLayer(layer.id, { motionBlur })} />
        <small>in fast moves</small>
      </Line>
    </>
  );
}

/** The curve of the chosen stretch, else those of the part where the timeline stands; of all in the hold. */
function Curves({ layer }: { layer: DesignerLayer }) {
  const { time, stretch, document } = board.use((state) => state);
  const { durations } = document;
  const part = partAt(time, durations);
  const isChosen = stretch?.layer === layer.id;
  // A chosen stretch of this layer means just the key that begins it. Otherwise the hold means all
  // keys, Start those before durations.start, and End those from there on: with a Start of 1000, a
  // key at 1000 belongs to End and one at 999 does not.
  const isMeant = (key: Key, name: StateProperty) => {
    if (isChosen) return name === stretch.name && isSameTime(key.time, stretch.time);
    return part === 'hold' || (part === 'start') === key.time < durations.start;
  };
  // The last key begins no stretch, and between equal values nothing moves. Of keys with the
  // values 0, 100, 100 only the first is left.
  const moving = [...tracksOf(layer, durations)].flatMap(([name, keys]) =>
    keys.slice(0, -1).filter((key, i) => isMeant(key, name) && key.value !== keys[i + 1]!.value),
  );
  const curve = moving[0]?.easing;
  if (!curve) return null;
  // If the curves differ, none is marked and no points are shown, but picking one still sets it
  // for all the meant keys.
  const isCommon = moving.every(({ easing }) => isSameCurve(easing, curve));
  const known = CURVES.find(([, each]) => isSameCurve(each, curve))?.[0];
  const setCurve = (easing: Readonly<Easing>) => {
    // Only isMeant is asked here, so keys before a standstill get the curve too. Each key gets its
    // own copy of the array and shares none with CURVES.
    const edit = (each: DesignerLayer) =>
      withKeys(each, durations, (key, name) => (isMeant(key, name) ? { ...key, easing: [...easing] } : key));
    change((before) => withChanged(before, [layer.id], edit), `${layer.id} easing`);
  };
  return (
    <>
      <Line label="Easing">
        <Sides
          name="Easing"
          value={(isCommon && known) || null}
          choices={CURVES.map(([name, each]) => [name, <CurveSign key={name} curve={each} />, name])}
          set={(name) => setCurve(CURVES.find(([each]) => each === name)![1])}
        />
      </Line>
      {isCommon && (isChosen || !known) && <CurvePoints curve={curve} set={setCurve} />}
    </>
  );
}

/**
 * Even places hold x, which is time and stays within 0 and 1; odd ones hold y, which may
 * overshoot.
 */
function CurvePoints({ curve, set }: { curve: Easing; set: (curve: Easing) => void }) {
  return (
    <Line>
      {curve.map((point, i) => (
        <Figure
          key={i}
          name={`Point ${i + 1} of the curve`}
          value={point}
          places={2}
          range={i % 2 ? [-2, 2] : [0, 1]}
          set={(value) => set(curve.with(i, value) as Easing)}
        />
      ))}
    </Line>
  );
}

/** The curve from the lower left to the upper right. */
function CurveSign({ curve: [x1, y1, x2, y2] }: { curve: Readonly<Easing> }) {
  // Maps 0, 0 to '5 17' and 1, 1 to '25 3', the ends of the path below. y is subtracted because
  // SVG counts downwards.
  const at = (x: number, y: number) => `${5 + 20 * x} ${17 - 14 * y}`;
  return (
    <svg className="curve" viewBox="0 0 30 20" aria-hidden="true">
      <path d={`M5 17C${at(x1, y1)} ${at(x2, y2)} 25 3`} />
    </svg>
  );
}

function Arrival({ layer, state }: Shown) {
  const { textAnimation } = layer;
  const arrive = (by: TextAnimation['by'] | 'whole') =>
    change((document) =>
      withChanged(document, [layer.id], (before) =>
        by === 'whole' ? { ...before, textAnimation: null } : piecewise({ ...before, textAnimation: { by } }),
      ),
    );
  // Keyframes that are already there are kept, so switching between word and letter does not undo
  // their timing.
  const piecewise = (text: DesignerLayer) => {
    const { durations } = board.get().document;
    const isMoving = tracksOf(text, durations).has('textProgress');
    return isMoving ? text : comingAndGoing(text, 'textProgress', 100, durations);
  };
  return (
    <>
      <Line label="Arrives">
        <Sides name="Arrives" value={textAnimation?.by ?? 'whole'} choices={ARRIVALS} set={arrive} />
      </Line>
      {textAnimation && (
        <Line>
          <LayerValue layer={layer} state={state} of="textProgress" name="Shown of the text" label="Shown" unit="%" />
        </Line>
      )}
    </>
  );
}
