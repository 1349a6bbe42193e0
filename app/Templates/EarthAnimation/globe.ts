import { LAND } from './land.ts';

/** The globe in the picture. */
export const [X, Y, RADIUS] = [1110, 540, 450];
/** By how much the north comes towards us, and how far the axis leans. */
const [TILT, LEAN] = [0.32, -0.32];
/** Degrees from one row of land to the next. */
const ROW = 6;

/** The outline of all land after a part of a turn: quarter discs, which behind the globe shrink to nothing on its rim. */
export function landAt(time: number): string {
  const pieces = LAND.flatMap((row, south) => {
    const width = 360 / row.length;
    return [...row].map((piece, i) => {
      if (piece !== '#') return '';
      const place = (across: number, down: number) =>
        placeOf((i + across) * width - 180 + 360 * time, 90 - (south + down) * ROW);
      const middle = place(0.5, 0.5);
      const at = (across: number, down: number) => inPicture(middle.near < 0 ? middle : place(across, down));
      return `M${at(0, 0)}L${at(1, 0)}C${at(1, 0.55)} ${at(0.55, 1)} ${at(0, 1)}z`;
    });
  });
  return pieces.join('');
}

interface Place {
  across: number;
  up: number;
  near: number;
}

/** Where a place on a globe of size 1 is seen from the front. */
function placeOf(longitude: number, latitude: number): Place {
  const [turn, rise] = [(longitude * Math.PI) / 180, (latitude * Math.PI) / 180];
  const [up, near] = [Math.sin(rise), Math.cos(rise) * Math.cos(turn)];
  return {
    across: Math.cos(rise) * Math.sin(turn),
    up: up * Math.cos(TILT) - near * Math.sin(TILT),
    near: up * Math.sin(TILT) + near * Math.cos(TILT),
  };
}

function inPicture({ across, up, near }: Place): string {
  const radius = near < 0 ? RADIUS / Math.hypot(across, up) : RADIUS;
  const x = X + radius * (across * Math.cos(LEAN) + up * Math.sin(LEAN));
  const y = Y - radius * (up * Math.cos(LEAN) - across * Math.sin(LEAN));
  return `${x.toFixed(1)} ${y.toFixed(1)}`;
}
