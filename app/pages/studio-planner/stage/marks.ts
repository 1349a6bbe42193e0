/*
 * Makes the ring and the knob of the selected thing. goRound moves them to an actor or hides them,
 * and hand.ts reads the group's visibility and the knob's position to tell a grab.
 */
import { Group, Mesh, MeshBasicMaterial, RingGeometry, SphereGeometry } from 'three';
import type { Actor } from './cast.ts';

/**
 * Without a depth test the mark shows through figures that stand before it.
 */
const lit = new MeshBasicMaterial({ color: '#b3b6ff', depthTest: false, transparent: true });

/** Round the selected thing, with a knob that turns it. */
export interface Mark {
  group: Group;
  knob: Mesh;
  goRound(actor: Actor | null): void;
}

export function makeMark(): Mark {
  const ring = new Mesh(new RingGeometry(0.975, 1, 72).rotateX(-Math.PI / 2), lit);
  const knob = new Mesh(new SphereGeometry(0.11, 20, 14), lit);
  const group = new Group().add(ring, knob);
  ring.renderOrder = 1;
  knob.renderOrder = 2;
  return {
    group,
    knob,
    goRound(actor) {
      group.visible = actor !== null;
      if (!actor) return;
      const { figure, radius } = actor;
      // Only the ring is scaled, not the group, so the knob keeps its size.
      ring.scale.set(radius, 1, radius);
      knob.position.z = radius;
      group.position.copy(figure.position).setY(0.03);
      group.rotation.copy(figure.rotation);
    },
  };
}
