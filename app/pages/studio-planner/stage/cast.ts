import { Box3, type Camera, Group, type Object3D, Vector3 } from 'three';
import { clone } from 'three/addons/utils/SkeletonUtils.js';
import type { Thing } from '../plan.ts';
import { figureOf } from './figures.ts';
import { modelFrom } from './models.ts';

/** A thing as it stands on the stage. */
export interface Actor {
  figure: Group;
  label: HTMLElement;
  height: number;
  /** From its middle to its nearer side. */
  reach: number;
  /** Of the ring round it. */
  radius: number;
}

export interface Cast {
  actors: ReadonlyMap<number, Actor>;
  /** Brings the stage to what the plan says. */
  follow(things: readonly Thing[], selected: number | null): void;
  /** Above their things, as they are seen now. */
  placeNames(camera: Camera, width: number, height: number): void;
}

/** Keeps a figure and a name for each thing of the plan. */
export function openCast(scene: Object3D, names: HTMLElement, changed: () => void): Cast {
  const actors = new Map<number, Actor>();

  function enter({ id, kind, address }: Thing): Actor {
    const figure = new Group().add(figureOf(kind, id));
    figure.userData = { id };
    const label = document.createElement('span');
    label.dir = 'auto';
    names.append(label);
    scene.add(figure);
    const actor = { figure, label, ...measure(figure) };
    if (address) void dress(actor, address);
    actors.set(id, actor);
    return actor;
  }

  async function dress(actor: Actor, address: string): Promise<void> {
    const model = await modelFrom(address).catch(() => null);
    if (!model) return;
    actor.figure.clear().add(clone(model));
    Object.assign(actor, measure(model));
    changed();
  }

  function leave(id: number, { figure, label }: Actor): void {
    scene.remove(figure);
    label.remove();
    actors.delete(id);
  }

  return {
    actors,
    follow(things, selected) {
      for (const [id, actor] of actors) if (!things.some((thing) => thing.id === id)) leave(id, actor);
      for (const thing of things) {
        const { figure, label } = actors.get(thing.id) ?? enter(thing);
        figure.position.set(thing.x, 0, thing.z);
        figure.rotation.y = (-thing.turn * Math.PI) / 180;
        if (label.textContent !== thing.name) label.textContent = thing.name;
        label.classList.toggle('sel', thing.id === selected);
      }
    },
    placeNames(camera, width, height) {
      const away = camera.getWorldDirection(new Vector3()).setY(0).normalize();
      for (const { figure, label, height: tall, reach } of actors.values()) {
        const top = new Vector3(0, tall, 0).add(figure.position).project(camera);
        // From above, the far side of a thing is what is highest.
        const far = away.clone().multiplyScalar(reach).add(figure.position).project(camera);
        label.style.left = `${((1 + top.x) / 2) * width}px`;
        label.style.top = `${((1 - Math.max(top.y, far.y)) / 2) * height}px`;
        label.hidden = top.z > 1;
      }
    },
  };
}

/** Without what it throws on the floor. */
function measure(figure: Object3D): Pick<Actor, 'height' | 'reach' | 'radius'> {
  const size = new Box3();
  figure.traverse((part) => {
    if (part.castShadow) size.expandByObject(part);
  });
  if (size.isEmpty()) size.setFromObject(figure);
  const { x, y, z } = size.getSize(new Vector3());
  return { height: y, reach: Math.min(x, z) / 2, radius: Math.max(x, z) / 2 + 0.25 };
}
