/*
 * Lets the pointer move and turn things. On a press, grip decides what was taken hold of and
 * returns a Drag: a function that takes points on a level plane and changes the plan. Without one,
 * the press is left to the camera controls. Moves feed the Drag, and letGo ends it and gives the
 * controls back.
 */
import { AdditiveBlending, type Intersection, Mesh, type Object3D, Plane, Raycaster, Vector2, Vector3 } from 'three';
import type { Thing } from '../plan.ts';
import { endStep, planner, put, select, selectedThing } from '../state.ts';
import type { Cast } from './cast.ts';
import type { Mark } from './marks.ts';
import type { View } from './view.ts';

interface Stage {
  canvas: HTMLCanvasElement;
  view: View;
  cast: Cast;
  mark: Mark;
}

/** A knob is small, and fingers aren't. */
const KNOB_REACH_PX = 20;
const STEADY_PX = 4;
/** Degrees. */
const TURN_STEP = 5;

type Drag = (to: Vector3) => void;

/** Takes hold of things with the pointer: they move over the floor, and turn by the knob on their ring. */
export function takeHand({ canvas, view, cast, mark }: Stage): void {
  const { camera, controls } = view;
  const ray = new Raycaster();
  /** As high as what the hand holds, so that it stays under the pointer. */
  const level = new Plane(new Vector3(0, 1, 0));
  let drag: Drag | null = null;
  let start = new Vector2();

  const placeOf = ({ clientX, clientY }: PointerEvent) => new Vector2(clientX, clientY);

  function aim(event: PointerEvent): void {
    const { left, top, width, height } = canvas.getBoundingClientRect();
    // From page pixels to -1..1, with y upwards: 200 px into a canvas 800 wide is -0.5.
    const across = ((event.clientX - left) / width) * 2 - 1;
    ray.setFromCamera(new Vector2(across, 1 - ((event.clientY - top) / height) * 2), camera);
  }

  const pointOnLevel = (event: PointerEvent) => {
    aim(event);
    // Null when the ray misses the plane, as it can above the horizon.
    return ray.ray.intersectPlane(level, new Vector3());
  };

  function isOnKnob(event: PointerEvent): boolean {
    if (!mark.group.visible) return false;
    const { left, top, width, height } = canvas.getBoundingClientRect();
    // Compared in pixels, so that the knob is as easy to catch from far away as from near.
    const { x, y } = mark.knob.getWorldPosition(new Vector3()).project(camera);
    const knob = new Vector2(left + ((x + 1) / 2) * width, top + ((1 - y) / 2) * height);
    return knob.distanceTo(placeOf(event)) < KNOB_REACH_PX;
  }

  /** The nearest thing under the pointer; what can be seen through only when there is nothing else. */
  function hitUnder(event: PointerEvent): Intersection | undefined {
    aim(event);
    const hits = ray.intersectObjects([...cast.actors.values()].map(({ figure }) => figure));
    return hits.find(({ object }) => object.castShadow) ?? hits.find(({ object }) => !isLight(object));
  }

  function grip(event: PointerEvent): Drag | null {
    const selected = selectedThing(planner.get());
    if (selected && isOnKnob(event)) return turnBy(selected);
    const hit = hitUnder(event);
    const thing = hit && planner.get().things.find(({ id }) => id === idOf(hit.object));
    if (!thing) return null;
    select(thing.id);
    // The plane holds the points where y + constant is 0, so a hit at height 1.2 needs -1.2.
    level.constant = -hit.point.y;
    // Keeps the grip where it was: a thing at 2, taken at 2.3, goes to 2.7 when the pointer
    // reaches 3.
    const [x, z] = [thing.x - hit.point.x, thing.z - hit.point.z];
    return (to) => put(thing.id, { x: to.x + x, z: to.z + z }, 'move');
  }

  function turnBy({ id, x, z }: Thing): Drag {
    level.constant = 0;
    return (to) => {
      // 0 is towards the front and clockwise counts up: a pointer straight to the left gives 90.
      // The next line makes 45 of 47.
      const degrees = (Math.atan2(x - to.x, to.z - z) * 180) / Math.PI;
      put(id, { turn: Math.round(degrees / TURN_STEP) * TURN_STEP }, 'turn');
    };
  }

  // Captured, so that the controls are switched off before an ordinary listener of theirs gets the
  // press.
  canvas.addEventListener(
    'pointerdown',
    (event) => {
      start = placeOf(event);
      if (event.button !== 0 || !event.isPrimary) return;
      drag = grip(event);
      controls.enabled = !drag;
      if (!drag) return;
      endStep();
      canvas.setPointerCapture(event.pointerId);
    },
    { capture: true },
  );
  canvas.addEventListener('pointermove', (event) => {
    if (!event.buttons) canvas.style.cursor = isOnKnob(event) || hitUnder(event) ? 'grab' : '';
    if (!drag || placeOf(event).distanceTo(start) < STEADY_PX) return;
    // Comparing with NaN is always false, so neither the check above nor the click check in letGo
    // holds for the rest of this drag.
    start.set(Number.NaN, 0); // from here on every pixel counts
    const to = pointOnLevel(event);
    if (to) drag(to);
  });
  const letGo = (event: PointerEvent) => {
    const isClick = placeOf(event).distanceTo(start) < STEADY_PX;
    if (!drag && isClick && event.button === 0) select(null);
    if (drag) endStep();
    drag = null;
    controls.enabled = true;
  };
  canvas.addEventListener('pointerup', letGo);
  canvas.addEventListener('pointercancel', letGo);
}

const isLight = (object: Object3D) => object instanceof Mesh && object.material.blending === AdditiveBlending;

function idOf(object: Object3D | null): number | null {
  if (!object) return null;
  // What is hit is a part inside the figure; the id is on the group that cast.ts made, so the
  // search climbs.
  return object.userData.id ?? idOf(object.parent);
}
