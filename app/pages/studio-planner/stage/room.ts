/*
 * Builds the scene for the studio: a dark background, three lights, a square floor centred on the
 * origin and a grid just above it. `openRoom` makes all of it anew on each call and keeps no
 * reference, so disposing of it is up to the caller. Of the lights, only the key light casts
 * shadows.
 */
import {
  BufferGeometry,
  Color,
  DirectionalLight,
  Float32BufferAttribute,
  HemisphereLight,
  LineBasicMaterial,
  LineSegments,
  Mesh,
  MeshLambertMaterial,
  PlaneGeometry,
  Scene,
} from 'three';
import { FLOOR } from '../plan.ts';

/** An empty studio under work light. */
export function openRoom(): Scene {
  const scene = new Scene();
  scene.background = new Color('#090f1e');
  scene.add(new HemisphereLight('#dfe6ff', '#2a3352', 1.7), keyLight(), fillLight(), ground(), grid());
  return scene;
}

function keyLight(): DirectionalLight {
  const light = new DirectionalLight('#fff3e2', 2.6);
  light.position.set(-5, 11, 7);
  light.castShadow = true;
  light.shadow.mapSize.set(1024, 1024);
  light.shadow.radius = 3;
  light.shadow.bias = -0.002;
  light.shadow.normalBias = 0.03;
  // The floor's corners lie 0.71 × FLOOR from its centre, so 0.75 keeps all of it inside the
  // shadow camera.
  const reach = FLOOR * 0.75;
  Object.assign(light.shadow.camera, { left: -reach, right: reach, top: reach, bottom: -reach, near: 1, far: 30 });
  return light;
}

function fillLight(): DirectionalLight {
  const light = new DirectionalLight('#9db4ff', 0.7);
  light.position.set(8, 5, -6);
  return light;
}

function ground(): Mesh {
  const material = new MeshLambertMaterial({ color: '#303b58' });
  // A plane is made upright, facing +z; the quarter turn makes its visible side face up.
  const floor = new Mesh(new PlaneGeometry(FLOOR, FLOOR).rotateX(-Math.PI / 2), material);
  floor.receiveShadow = true;
  return floor;
}

/** A line each metre. */
function grid(): LineSegments {
  const half = FLOOR / 2;
  const points = Array.from({ length: FLOOR + 1 }, (_, metre) => metre - half).flatMap((at) => [
    ...[at, 0, -half, at, 0, half],
    ...[-half, 0, at, half, 0, at],
  ]);
  const geometry = new BufferGeometry().setAttribute('position', new Float32BufferAttribute(points, 3));
  // Level with the floor, the lines would flicker.
  geometry.translate(0, 0.004, 0);
  return new LineSegments(geometry, new LineBasicMaterial({ color: '#8190b2', transparent: true, opacity: 0.28 }));
}
