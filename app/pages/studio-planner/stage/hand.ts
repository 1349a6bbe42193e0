import { AdditiveBlending, Mesh, type Object3D, Plane, Raycaster, Vector2, Vector3 } from 'three';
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

const FLOOR_PLANE = new Plane(new Vector3(0, 1, 0));
/** A knob is small, and fingers aren't. */
const KNOB_REACH_PX = 20;
const STEADY_PX = 4;
/** Degrees. */
const TURN_STEP = 5;

type Drag = (floor: Vector3) => void;

/** Takes hold of things with the pointer: they move over the floor, and turn by the knob on their ring. */
export function takeHand({ canvas, view, cast, mark }: Stage): void {
  const { camera, controls } = view;
  const ray = new Raycaster();
  let drag: Drag | null = null;
  let start = new Vector2();

  const placeOf = ({ clientX, clientY }: PointerEvent) => new Vector2(clientX, clientY);

  function aim(event: PointerEvent): void {
    const { left, top, width, height } = canvas.getBoundingClientRect();
    const across = ((event.clientX - left) / width) * 2 - 1;
    ray.setFromCamera(new Vector2(across, 1 - ((event.clientY - top) / height) * 2), camera);
  }

  const floorUnder = (event: PointerEvent) => {
    aim(event);
    return ray.ray.intersectPlane(FLOOR_PLANE, new Vector3());
  };

  function isOnKnob(event: PointerEvent): boolean {
    if (!mark.group.visible) return false;
    const { left, top, width, height } = canvas.getBoundingClientRect();
    const { x, y } = mark.knob.getWorldPosition(new Vector3()).project(camera);
    const knob = new Vector2(left + ((x + 1) / 2) * width, top + ((1 - y) / 2) * height);
    return knob.distanceTo(placeOf(event)) < KNOB_REACH_PX;
  }

  /** The nearest thing under the pointer; what can be seen through only when there is nothing else. */
  function thingUnder(event: PointerEvent): number | null {
    aim(event);
    const hits = ray.intersectObjects([...cast.actors.values()].map(({ figure }) => figure));
    const hit = hits.find(({ object }) => object.castShadow) ?? hits.find(({ object }) => !isLight(object));
    return hit ? idOf(hit.object) : null;
  }

  function grip(event: PointerEvent): Drag | null {
    const floor = floorUnder(event);
    const selected = selectedThing(planner.get());
    if (selected && isOnKnob(event)) {
      const { id, x, z } = selected;
      return (at) => {
        const degrees = (Math.atan2(x - at.x, at.z - z) * 180) / Math.PI;
        put(id, { turn: Math.round(degrees / TURN_STEP) * TURN_STEP }, 'turn');
      };
    }
    const id = thingUnder(event);
    const thing = planner.get().things.find((each) => each.id === id);
    if (!thing || !floor) return null;
    select(thing.id);
    const [x, z] = [thing.x - floor.x, thing.z - floor.z];
    return (at) => put(thing.id, { x: at.x + x, z: at.z + z }, 'move');
  }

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
    if (!event.buttons) canvas.style.cursor = isOnKnob(event) || thingUnder(event) !== null ? 'grab' : '';
    if (!drag || placeOf(event).distanceTo(start) < STEADY_PX) return;
    start.set(Number.NaN, 0); // from here on every pixel counts
    const floor = floorUnder(event);
    if (floor) drag(floor);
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
  return object.userData.id ?? idOf(object.parent);
}
