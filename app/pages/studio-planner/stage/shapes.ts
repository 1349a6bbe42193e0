import {
  BoxGeometry,
  type BufferGeometry,
  CylinderGeometry,
  Group,
  type Material,
  Mesh,
  Quaternion,
  SphereGeometry,
  Vector3,
} from 'three';
import { RoundedBoxGeometry } from 'three/addons/geometries/RoundedBoxGeometry.js';
import { mergeGeometries, mergeVertices } from 'three/addons/utils/BufferGeometryUtils.js';

/** Metres: to the right, up, and to the front. */
export type At = [x: number, y: number, z: number];

export interface Part {
  material: Material;
  geometry: BufferGeometry;
}

const UP = new Vector3(0, 1, 0);

/** With the edge that real things have: it catches the light. One too fine to be seen would only flicker. */
export function box(material: Material, size: At, at: At, tilt = 0): Part {
  const thin = Math.min(...size);
  const geometry = thin < 0.055 ? new BoxGeometry(...size) : new RoundedBoxGeometry(...size, 1, thin * 0.15);
  return { material, geometry: geometry.rotateX(tilt).translate(...at) };
}

/** Round enough for its size: without a graphics card, every corner costs the time of the processors. */
const cornersOf = (thick: number) => (thick > 0.12 ? 24 : thick > 0.05 ? 12 : 6);

/** From one point to another, as thick as it is said for each end. */
export function rod(material: Material, from: At, to: At, thick: number, thickAtEnd = thick): Part {
  const [start, end] = [new Vector3(...from), new Vector3(...to)];
  const along = end.clone().sub(start);
  const geometry = new CylinderGeometry(thickAtEnd, thick, along.length(), cornersOf(thick))
    .applyQuaternion(new Quaternion().setFromUnitVectors(UP, along.normalize()))
    .translate(...start.add(end).multiplyScalar(0.5).toArray());
  return { material, geometry };
}

export function ball(material: Material, at: At, size: At): Part {
  const corners = cornersOf(Math.max(...size));
  return { material, geometry: new SphereGeometry(1, corners, corners / 2 + 2).scale(...size).translate(...at) };
}

/** One mesh for each material, however many parts there are. */
export function assemble(parts: readonly Part[]): Group {
  const group = new Group();
  for (const material of new Set(parts.map((part) => part.material))) {
    const geometries = parts.filter((part) => part.material === material).map(({ geometry }) => slim(geometry));
    const mesh = new Mesh(mergeGeometries(geometries), material);
    mesh.castShadow = !material.transparent;
    mesh.receiveShadow = !material.transparent;
    group.add(mesh);
  }
  return group;
}

/** Nothing has a texture here, and corners that are the same are one. */
const slim = (geometry: BufferGeometry) => mergeVertices(geometry.deleteAttribute('uv'));
