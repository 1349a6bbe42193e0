import { PerspectiveCamera, Spherical } from 'three';
import { OrbitControls } from 'three/addons/controls/OrbitControls.js';

/** Where one stands to see the whole floor: angles round the studio and down from above, and how far away. */
const SIDES = { above: [0, 0.001, 22.5], front: [0, 1.2, 18.5], corner: [0.45, 0.95, 22.8] } as const;
export type Side = keyof typeof SIDES;

const LOWEST = 1.5;

export interface View {
  camera: PerspectiveCamera;
  controls: OrbitControls;
  look(side: Side): void;
  /** Walks round the studio, and up. */
  walk(round: number, up: number): void;
  /** Where the operator looks from, in quarters of a turn. */
  quarter(): number;
  fit(width: number, height: number): void;
}

export function openView(canvas: HTMLCanvasElement): View {
  const camera = new PerspectiveCamera(32, 1, 1, 80);
  const controls = new OrbitControls(camera, canvas);
  Object.assign(controls, { maxPolarAngle: LOWEST, minDistance: 4, maxDistance: 40, zoomToCursor: true });

  function stand(azimuth: number, polar: number, distance: number): void {
    const angle = Math.min(Math.max(polar, 0.001), LOWEST);
    camera.position.setFromSpherical(new Spherical(distance, angle, azimuth)).add(controls.target);
    controls.update();
  }

  return {
    camera,
    controls,
    look(side) {
      controls.target.set(0, 0, 0.2);
      const [azimuth, polar, distance] = SIDES[side];
      stand(azimuth, polar, distance / Math.min(1, camera.aspect / 1.35));
    },
    walk: (round, up) =>
      stand(controls.getAzimuthalAngle() + round, controls.getPolarAngle() - up, controls.getDistance()),
    quarter: () => Math.round(controls.getAzimuthalAngle() / (Math.PI / 2)),
    fit(width, height) {
      camera.aspect = width / height;
      camera.updateProjectionMatrix();
    },
  };
}
