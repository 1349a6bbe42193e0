/*
 * Builds the figures of the stage out of simple shapes, without loading files. figureOf picks the
 * builder for a kind, or one of the looks for a person; once assembles the parts the first time
 * and hands out clones. Builders work in metres from the thing's place on the floor, with y
 * upwards and +z to the front, so that cast.ts only has to place and turn the result. The
 * materials are shared: a changed colour shows on every part that uses it.
 */
import {
  AdditiveBlending,
  BackSide,
  BoxGeometry,
  BufferAttribute,
  CircleGeometry,
  DoubleSide,
  ExtrudeGeometry,
  LatheGeometry,
  type Material,
  MeshBasicMaterial,
  MeshStandardMaterial,
  type Object3D,
  PlaneGeometry,
  Shape,
  SplineCurve,
  TorusGeometry,
  Vector2,
} from 'three';
import type { Kind } from '../plan.ts';
import { assemble, ball, box, type Part, rod } from './shapes.ts';

/** Without a graphics card, edges that are hidden shine through as dots unless what is steep is pushed back a little. */
const STEEP = { polygonOffset: true, polygonOffsetFactor: 1 };

const paint = (color: string, roughness = 0.7, metalness = 0) =>
  new MeshStandardMaterial({ color, roughness, metalness, ...STEEP });

const housing = paint('#515b74', 0.45, 0.15);
const metal = paint('#98a3b8', 0.35, 0.4);
const rubber = paint('#232939', 0.8);
const glass = paint('#16234d', 0.08, 0.3);
const top = paint('#c99c6d', 0.55);
const front = paint('#dfe4f0', 0.6);
const canvas = paint('#c3cbdc', 0.9);
// By default only the back of a one-sided material goes into the shadow map; the wall's thin face
// needs both to cast a shadow whichever side the light is on.
canvas.shadowSide = DoubleSide;

const timber = paint('#a5825c', 0.8);
const trousers = paint('#2b3350', 0.85);
/**
 * Basic materials take no light, so lamp and accent stay equally bright in the shade.
 */
const lamp = new MeshBasicMaterial({ color: '#fff1d6' });
const accent = new MeshBasicMaterial({ color: '#6366f1' });

/**
 * Parts at equal angles round the upright axis: for 3 these are 0, 120 and 240 degrees, given in
 * radians. Callers put the sine in x and the cosine in z, so the first one points to the front.
 */
const round = (count: number, part: (angle: number) => Part): Part[] =>
  Array.from({ length: count }, (_, number) => part((number * 2 * Math.PI) / count));

/** On a pedestal with a steering ring, as it rolls through a studio. */
function camera(): Part[] {
  const ring = { material: rubber, geometry: new TorusGeometry(0.25, 0.02, 6, 24).rotateX(Math.PI / 2) };
  ring.geometry.translate(0, 0.92, 0);
  return [
    rod(housing, [0, 0.07, 0], [0, 0.2, 0], 0.4, 0.3),
    ...round(3, (angle) => ball(rubber, [0.3 * Math.sin(angle), 0.06, 0.3 * Math.cos(angle)], [0.06, 0.06, 0.06])),
    rod(housing, [0, 0.2, 0], [0, 0.88, 0], 0.13, 0.11),
    rod(metal, [0, 0.88, 0], [0, 1.16, 0], 0.06),
    ring,
    ...round(3, (angle) => rod(metal, [0, 0.92, 0], [0.25 * Math.sin(angle), 0.92, 0.25 * Math.cos(angle)], 0.012)),
    box(rubber, [0.2, 0.12, 0.3], [0, 1.2, 0]),
    box(housing, [0.26, 0.3, 0.52], [0, 1.42, -0.06]),
    box(housing, [0.3, 0.26, 0.34], [0, 1.43, 0.36]),
    rod(rubber, [0, 1.43, 0.52], [0, 1.43, 0.64], 0.13, 0.15),
    rod(glass, [0, 1.43, 0.6], [0, 1.43, 0.645], 0.125),
    box(rubber, [0.28, 0.19, 0.06], [0, 1.68, -0.2], -0.2),
    rod(rubber, [0, 1.55, -0.16], [0, 1.64, -0.18], 0.03),
    ...[-1, 1].flatMap((side) => [
      rod(metal, [side * 0.1, 1.2, -0.12], [side * 0.26, 1.08, -0.62], 0.014),
      rod(rubber, [side * 0.23, 1.1, -0.52], [side * 0.27, 1.07, -0.66], 0.022),
    ]),
    view(),
  ];
}

/** What the camera sees, as it lies on the floor: most at its foot, nothing where it ends. */
function view(): Part {
  const angle = 0.75;
  // The wedge is drawn round +y, and the turn lays it down towards +z with its face to the floor;
  // that is why sight has to be DoubleSide.
  const geometry = new CircleGeometry(5, 24, Math.PI / 2 - angle / 2, angle).rotateX(Math.PI / 2).translate(0, 0.02, 0);
  return { material: sight, geometry: fading(geometry) };
}

/**
 * AdditiveBlending does more than glow here: hand.ts knows light by it, and lets nobody take hold
 * of a camera by its view.
 */
const sight = new MeshBasicMaterial({
  color: '#8f93ff',
  vertexColors: true,
  transparent: true,
  opacity: 0.28,
  blending: AdditiveBlending,
  depthWrite: false,
  side: DoubleSide,
});

/** A fan of triangles that is bright in its first corner only. */
function fading(geometry: CircleGeometry): CircleGeometry {
  // Vertex 0 of a CircleGeometry is its centre. The array begins as zeros, which is black, and
  // black adds nothing when blended; only the centre's three numbers become 1, so the colour fades
  // towards the rim.
  const colours = new Float32Array(geometry.getAttribute('position').count * 3);
  colours.fill(1, 0, 3);
  geometry.setAttribute('color', new BufferAttribute(colours, 3));
  return geometry;
}

const pool = new MeshBasicMaterial({
  color: '#ffdfa8',
  vertexColors: true,
  transparent: true,
  opacity: 0.32,
  blending: AdditiveBlending,
  depthWrite: false,
});

/** A Fresnel lamp with barn doors on a stand, and where it shines. */
function light(): Part[] {
  // A circle stretched to 2.4 by 3.4 metres, from z = 2 to z = 5.4. At 1.5 cm it lies below the
  // camera's view at 2 cm, so the two don't fight for the same depth.
  const beam = new CircleGeometry(1, 40)
    .rotateX(-Math.PI / 2)
    .scale(1.2, 1, 1.7)
    .translate(0, 0.015, 3.7);
  return [
    ...round(3, (angle) => rod(rubber, [0, 0.72, 0], [0.56 * Math.sin(angle), 0.02, 0.56 * Math.cos(angle)], 0.018)),
    rod(metal, [0, 0.3, 0], [0, 2.1, 0], 0.024, 0.018),
    ...[-1, 1].map((side) => rod(rubber, [side * 0.02, 2.1, 0], [side * 0.23, 2.4, 0], 0.016)),
    ...lampHead().map(raised),
    { material: pool, geometry: fading(beam) },
  ];
}

const lampHead = (): Part[] => [
  rod(housing, [0, 0, -0.22], [0, 0, 0.14], 0.15, 0.19),
  rod(metal, [0, 0, 0.13], [0, 0, 0.16], 0.2),
  rod(lamp, [0, 0, 0.15], [0, 0, 0.175], 0.165),
  ...[-1, 1].map((side) => box(rubber, [0.34, 0.015, 0.24], [0, side * 0.25, 0.26], -side * 0.5)),
  ...[-1, 1].map((side) => {
    const leaf = box(rubber, [0.28, 0.015, 0.24], [0, side * 0.25, 0.26], -side * 0.5);
    // The side leaves are made like those above and below, then turned a quarter round the beam.
    leaf.geometry.rotateZ(Math.PI / 2);
    return leaf;
  }),
];

/** On top of its stand, and down towards the people. */
const raised = (part: Part): Part => {
  // Turned before it is lifted, so that the head tilts by some 24 degrees about its own middle and
  // not about the foot of the stand.
  part.geometry.rotateX(0.42).translate(0, 2.42, 0);
  return part;
};

/** A presenters' desk, bent round those who stand behind it. */
function desk(): Part[] {
  // One layer of the desk between two heights, narrower and less deep by the inset. The outline is
  // drawn upright; laid down, its +y points to the back and its depth becomes height. For the top,
  // the middle reaches from z = -0.22 to z = 0.425, while the ends bend back to -0.42.
  const slab = (material: Material, inset: number, from: number, to: number): Part => {
    const [wide, deep] = [1.35 - inset, 0.5 - inset];
    const outline = new Shape();
    outline.moveTo(-wide, 0.42);
    outline.quadraticCurveTo(0, 0.02, wide, 0.42);
    outline.lineTo(wide, 0.1 - deep * 0.2);
    outline.quadraticCurveTo(0, -deep * 1.7, -wide, 0.1 - deep * 0.2);
    const geometry = new ExtrudeGeometry(outline, { depth: to - from, bevelEnabled: false, curveSegments: 20 });
    return { material, geometry: geometry.rotateX(-Math.PI / 2).translate(0, from, 0) };
  };
  return [
    slab(rubber, 0.16, 0, 0.08),
    slab(accent, 0.13, 0.08, 0.11),
    slab(front, 0.12, 0.11, 0.9),
    slab(accent, 0.13, 0.9, 0.925),
    slab(top, 0, 0.925, 0.98),
  ];
}

const PEOPLE = [
  { shirt: paint('#4b6cb7', 0.9), skin: paint('#d8a585', 0.7), hair: paint('#40291d', 0.9) },
  { shirt: paint('#a5563f', 0.9), skin: paint('#8d5a3f', 0.7), hair: paint('#17120f', 0.9) },
  { shirt: paint('#4d8076', 0.9), skin: paint('#e6bb9d', 0.7), hair: paint('#a87b43', 0.9) },
  { shirt: paint('#cfd3de', 0.9), skin: paint('#b67f5c', 0.7), hair: paint('#2a2422', 0.9) },
] as const;

/** From the hem of the shirt to its collar. */
const TORSO = new SplineCurve(
  [
    [0.158, 0.85],
    [0.152, 1],
    [0.178, 1.2],
    [0.192, 1.33],
    [0.165, 1.415],
    [0.062, 1.46],
  ].map(([radius, height]) => new Vector2(radius, height)),
).getPoints(12);

/**
 * Neighbouring parts share their joints: the elbow at [0.25, 1.1, -0.02] ends the upper arm,
 * begins the forearm and is the ball between them. Whoever moves one has to move all three.
 */
function person({ shirt, skin, hair }: (typeof PEOPLE)[number]): Part[] {
  return [
    ...[-1, 1].flatMap((side) => [
      ball(rubber, [side * 0.1, 0.045, 0.05], [0.05, 0.045, 0.13]),
      rod(trousers, [side * 0.1, 0.06, 0], [side * 0.09, 0.5, 0.01], 0.055, 0.066),
      rod(trousers, [side * 0.09, 0.5, 0.01], [side * 0.06, 0.88, 0], 0.066, 0.07),
      ball(shirt, [side * 0.175, 1.375, 0], [0.058, 0.058, 0.058]),
      rod(shirt, [side * 0.175, 1.375, 0], [side * 0.25, 1.1, -0.02], 0.058, 0.045),
      ball(shirt, [side * 0.25, 1.1, -0.02], [0.045, 0.045, 0.045]),
      rod(shirt, [side * 0.25, 1.1, -0.02], [side * 0.228, 0.89, 0.1], 0.045, 0.034),
      ball(skin, [side * 0.224, 0.85, 0.125], [0.03, 0.058, 0.042]),
    ]),
    ball(trousers, [0, 0.88, 0], [0.135, 0.08, 0.085]),
    { material: shirt, geometry: new LatheGeometry(TORSO, 24).scale(1, 1, 0.64) },
    rod(skin, [0, 1.4, -0.005], [0, 1.54, 0.01], 0.056, 0.05),
    ball(skin, [0, 1.635, 0.018], [0.087, 0.122, 0.1]),
    ball(skin, [0, 1.62, 0.118], [0.013, 0.022, 0.018]),
    ball(hair, [0, 1.685, -0.02], [0.096, 0.098, 0.105]),
  ];
}

const seenThrough = new MeshBasicMaterial({
  color: '#8f9dc0',
  transparent: true,
  opacity: 0.1,
  depthWrite: false,
});

/** A flat of a set. From behind one sees through it, into the studio. */
function wall(): Part[] {
  const [width, height] = [3, 2.6];
  // A plane is drawn from its front only. The face looks into the studio and the back looks away,
  // so from behind the canvas is gone and just a thin film remains.
  const face = new PlaneGeometry(width, height).translate(0, height / 2, 0.02);
  const back = new PlaneGeometry(width, height).rotateY(Math.PI).translate(0, height / 2, 0.01);
  const edge = width / 2 - 0.02;
  return [
    { material: canvas, geometry: face },
    { material: seenThrough, geometry: back },
    ...[-edge, 0, edge].map((x) => box(timber, [0.04, height, 0.05], [x, height / 2, -0.03])),
    ...[0.02, height / 2, height - 0.02].map((y) => box(timber, [width, 0.04, 0.05], [0, y, -0.03])),
    ...[-1, 1].flatMap((side) => [
      rod(timber, [side, 1.7, -0.06], [side, 0.03, -0.8], 0.018),
      rod(timber, [side, 0.03, -0.06], [side, 0.03, -0.8], 0.018),
    ]),
  ];
}

/** Stands for a model until it is there. */
const outline = new MeshBasicMaterial({ color: '#abb6d2', transparent: true, opacity: 0.25, side: BackSide });

const BUILDERS: Record<Kind, () => Part[]> = {
  camera,
  light,
  desk,
  person: () => person(PEOPLE[0]),
  wall,
  // A cube of one metre on the floor. cast.ts takes it away when the model has arrived; if loading
  // fails, it stays.
  model: () => [{ material: outline, geometry: new BoxGeometry(1, 1, 1).translate(0, 0.5, 0) }],
};

const built = new Map<string, Object3D>();

function once(name: string, build: () => Part[]): Object3D {
  // Clones share geometry and materials with the figure kept here, so altering or disposing of
  // those touches every figure of that name.
  const figure = built.get(name) ?? assemble(build());
  built.set(name, figure);
  return figure.clone();
}

/** What a thing looks like, facing the front. Two people never look the same side by side. */
export function figureOf(kind: Kind, id: number): Object3D {
  if (kind !== 'person') return once(kind, BUILDERS[kind]);
  const look = id % PEOPLE.length;
  return once(`person ${look}`, () => person(PEOPLE[look]!));
}
