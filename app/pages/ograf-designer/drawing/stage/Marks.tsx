/*
 * Draws an SVG over the picture with the safe area, the outlines of selected and lit layers, and
 * what can be dragged. Boxes are taken from the scene at the board's time, in units of the canvas,
 * and put through the view to become pixels on the screen. Handles and tags have fixed sizes in
 * those pixels, so they stay the same at any zoom. A drag begins here but is carried out by the
 * functions of `hands.ts`, which get the layer and the side that was taken.
 */
import { type Box, boxAround, middleOf, type Point } from '../../../../shared/designer/boxes.ts';
import { CANVAS, type DesignerLayer } from '../../../../shared/designer/document.ts';
import { plateOf } from '../../../../shared/designer/plateChoice.ts';
import { growsBefore } from '../../../../shared/designer/plates.ts';
import type { Scene } from '../../../../shared/designer/Scene.ts';
import { reachOf, tracksOf } from '../../../../shared/designer/tracks.ts';
import { board } from '../state/board.ts';
import { movedBy } from '../state/edits.ts';
import { useScene } from '../state/scene.ts';
import { secondsOf } from '../timeline/Ruler.tsx';
import { boxOf, type TurnedBox } from './boxes.ts';
import { dragPadding, dragWidest, resizeLayer } from './hands.ts';
import { boxOnScreen, onScreen, type View } from './view.ts';
import { Way } from './Way.tsx';

/**
 * -1 is left or top, 1 is right or bottom. So (side + 1) / 2 gives 0 or 1, the share of the width
 * or height to add for that corner.
 */
const CORNERS: readonly Point[] = [
  { x: -1, y: -1 },
  { x: 1, y: -1 },
  { x: -1, y: 1 },
  { x: 1, y: 1 },
];

/** What is drawn over the picture: the safe area, what is selected, and whatever of it can be taken by the hand. */
export function Marks({ view, drawn }: { view: View; drawn: Box | null }) {
  const scene = useScene();
  const { selected, lit, time } = board.use((state) => state);
  const layers = scene.document.layers.filter(({ id }) => selected.includes(id));
  // The way of a layer and its handles are shown for a single selected layer, not for several.
  const isAlone = layers.length === 1;
  return (
    <svg className="marks" aria-hidden="true">
      <defs>
        <pattern id="hatch" width="6" height="6" patternUnits="userSpaceOnUse" patternTransform="rotate(45)">
          <rect width="2.5" height="6" />
        </pattern>
      </defs>
      <path className="safe" d={safeArea(view)} />
      {isAlone && <Way view={view} scene={scene} layer={layers[0]!} time={time} />}
      {layers.map((layer) => (
        <Selected key={layer.id} view={view} scene={scene} layer={layer} time={time} hasHandles={isAlone} />
      ))}
      <SetsKeyframe view={view} scene={scene} ids={selected} time={time} />
      {lit.map((id) => (
        <Lit key={id} view={view} box={boxOf(scene, id, time)} />
      ))}
      {drawn && <rect className="around" {...drawn} />}
    </svg>
  );
}

/** Corners, a twentieth of the picture from its edges. */
function safeArea(view: View): string {
  // All three are in units of the canvas. `arm` is scaled below, so the corners grow and shrink
  // with the picture.
  const [x, y, arm] = [CANVAS.width / 20, CANVAS.height / 20, 42];
  return CORNERS.map((side) => {
    const corner = onScreen(view, {
      x: side.x < 0 ? x : CANVAS.width - x,
      y: side.y < 0 ? y : CANVAS.height - y,
    });
    // Where a corner falls on a whole pixel, the half keeps a thin line from being smeared over
    // two.
    const [across, down] = [corner.x + 0.5, corner.y + 0.5];
    const reach = arm * view.scale;
    // Subtracting the side makes both arms point inwards. At the top left, where both are -1, the
    // path begins below the corner, goes up to it and then to the right.
    return `M${across} ${down - side.y * reach}V${down}H${across - side.x * reach}`;
  }).join('');
}

interface Props {
  view: View;
  scene: Scene;
  layer: DesignerLayer;
  time: number;
}

/** Another size would only cut off a part of it. */
const isWholeFrame = ({ type }: DesignerLayer) => type === 'video' || type === 'template';

function Selected({ view, scene, layer, time, hasHandles }: Props & { hasHandles: boolean }) {
  const box = boxOf(scene, layer.id, time);
  if (!box) return null;
  const shown = boxOnScreen(view, box);
  const middle = middleOf(shown);
  const isPlated = Boolean(plateOf(layer));
  // True when another layer has this one as its plate. Such a layer gets its outline but no
  // handles.
  const isPlate = scene.document.layers.some((each) => plateOf(each) === layer.id);
  const take = (event: React.PointerEvent, side: Point) => {
    // Keeps the press from also reaching whatever listens around the handle.
    event.stopPropagation();
    // A corner of a text on a plate changes the room around the text. For other layers it changes
    // the size.
    if (isPlated) dragPadding(event, view, layer, side);
    else resizeLayer(event, view, layer, box, side);
  };
  // The box is that of the layer before it is turned. Turning the whole group about its middle
  // takes outline, padding and handles along. Taking 4 off centres a handle of 8 on its corner:
  // with x 100 and width 200, the handles begin at 96 and 296.
  return (
    <g transform={`rotate(${box.rotation} ${middle.x} ${middle.y})`}>
      {isPlated && <Padding view={view} scene={scene} layer={layer} time={time} />}
      <rect className="around" {...shown} />
      {hasHandles &&
        !isPlate &&
        !isWholeFrame(layer) &&
        CORNERS.map((side) => (
          <rect
            key={`${side.x} ${side.y}`}
            className={`handle ${side.x === side.y ? 'falling' : 'rising'}`}
            x={shown.x + ((side.x + 1) / 2) * shown.width - 4}
            y={shown.y + ((side.y + 1) / 2) * shown.height - 4}
            width="8"
            height="8"
            onPointerDown={(event) => take(event, side)}
          />
        ))}
    </g>
  );
}

/** Says below what is selected that a drag doesn't put it elsewhere, but makes it move. */
function SetsKeyframe({ view, scene, ids, time }: Pick<Props, 'view' | 'scene' | 'time'> & { ids: readonly string[] }) {
  const { document } = scene;
  const { durations } = document;
  // Asks about what a drag would move, which `movedBy` works out from the selection. Films are
  // left out, and of the others those count whose x would change just at this moment, not
  // throughout.
  const made = movedBy(document, ids).filter(
    (layer) => layer.type !== 'video' && reachOf(tracksOf(layer, durations), 'x', { time, durations }) === 'moment',
  );
  const around = boxAround(made.map(({ id }) => boxOf(scene, id, time)!));
  // None of them would get a keyframe, so there is nothing to say.
  if (!around) return null;
  const { x, y, height } = boxOnScreen(view, around);
  // Keeps the tag within the picture when the selection reaches its lower edge: 18 for the tag and
  // 6 to spare.
  const lowest = view.top + CANVAS.height * view.scale - 24;
  return (
    <Tag x={Math.max(view.left, x)} y={Math.min(lowest, y + height + 6)}>
      {`a drag sets a keyframe at ${secondsOf(time)}`}
    </Tag>
  );
}

/** How much room a text has on its plate, and how wide the plate may get. */
function Padding({ view, scene, layer, time }: Props) {
  // `Selected` renders this only where `plateOf` finds a plate. The `!`s here count on that.
  const timed = scene.layers.find(({ id }) => id === layer.id)!;
  const { full, text } = scene.plateAt(timed, time)!;
  const { paddingX, paddingY, maxWidth, flowAfterTargetId } = layer.dynamicBackground!;
  const [plate, inside] = [boxOnScreen(view, full), boxOnScreen(view, text)];
  const before = growsBefore(layer, text);
  const isToLeft = before === 1;
  // Left edge of the plate at its widest. `before` is the share of the growth that goes to the
  // left. At scale 1, a plate at 100 that is 200 wide and may reach 300 gets 100 with a share of
  // 0, 50 with 0.5 and 0 with 1.
  const widest = plate.x + before * (plate.width - maxWidth * view.scale);
  // The edge that gets the mark and the grip: the left one when the plate grows to the left alone,
  // otherwise the right one.
  const end = isToLeft ? widest : widest + maxWidth * view.scale;
  // The line begins 5 pixels outside the plate. Near the greatest width it is held at `end`, so
  // that it shrinks to nothing instead of running backwards.
  const begin = isToLeft ? Math.max(end, plate.x - 5) : Math.min(end, plate.x + plate.width + 5);
  const middle = plate.y + plate.height / 2;
  const outline = ({ x, y, width, height }: Box) => `M${x} ${y}h${width}v${height}h${-width}z`;
  return (
    <>
      <path className="hatched" d={outline(plate) + outline(inside)} />
      <Tag x={plate.x + plate.width} y={flowAfterTargetId ? plate.y + plate.height + 6 : plate.y - 24} isLeft>
        {`${paddingX} × ${paddingY}`}
      </Tag>
      <path className="widest" d={`M${begin} ${middle}H${end}M${end} ${plate.y}v${plate.height}`} />
      <g
        className="grip"
        onPointerDown={(event) => {
          event.stopPropagation();
          // The share goes along, so that the drag knows to which side the plate grows.
          dragWidest(event, view, layer, before);
        }}
      >
        <Tag x={isToLeft ? end - 6 : end + 6} y={middle - 9} isLeft={isToLeft}>{`widest ${maxWidth}`}</Tag>
      </g>
    </>
  );
}

interface TagProps {
  x: number;
  y: number;
  /**
   * Makes `x` the right edge of the tag instead of its left one.
   */
  isLeft?: boolean;
  /**
   * One string, as its length gives the width. Text and values side by side would arrive as an
   * array, which is why callers use a template string.
   */
  children: string;
}

function Tag({ x, y, isLeft = false, children }: TagProps) {
  // An estimate, as SVG gives a rectangle no width from its text: 6.6 pixels for each character
  // and 5 of room on either side. "widest 900" has 10 characters and gets 76. Another font or size
  // needs another factor.
  const width = children.length * 6.6 + 10;
  const from = isLeft ? x - width : x;
  return (
    <g className="tag">
      <rect x={from} y={y} width={width} height="18" rx="3" />
      <text x={from + 5} y={y + 13}>
        {children}
      </text>
    </g>
  );
}

function Lit({ view, box }: { view: View; box: TurnedBox | null }) {
  // A lit layer may have no box at this time, and then gets no outline.
  if (!box) return null;
  const shown = boxOnScreen(view, box);
  const { x, y } = middleOf(shown);
  return <rect className="around" {...shown} transform={`rotate(${box.rotation} ${x} ${y})`} />;
}
