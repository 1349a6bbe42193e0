/*
 * Checks how a drawn scene behaves over time and in space: keyframes, curves, plates, growing
 * texts, visible bounds and placement. Most tests send a small raw document through
 * `sanitizeDesignerDocument` into a `Scene`, so defaults, new ids and the order of layers are
 * tested along with it. Text is measured by a simple rule instead of a font, which lets the
 * expected numbers be worked out by hand.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { ease } from './easing.ts';
import { placementOffset } from './placement.ts';
import { Scene } from './Scene.ts';
import { sanitizeDesignerDocument } from './sanitizeDocument.ts';

/**
 * Lists exactly the properties of its state, so a keyframe leaves the tracks of the others alone;
 * `more` can add an easing.
 */
const key = (time: number, state: object, more = {}) => ({ time, state, properties: Object.keys(state), ...more });
const LINEAR = { easing: [0, 0, 1, 1] };

/** Every letter is half as wide as it is high. */
const sceneOf = (...layers: object[]) =>
  new Scene(sanitizeDesignerDocument({ layers }, 'Guest'), {
    textOf: ({ content }) => content,
    // At size 50 a letter is 25 wide, so `Twelve signs` measures 300.
    widthOf: (line, { size }) => (line.length * size) / 2,
  });

test('a layer goes from keyframe to keyframe, each property by its own', () => {
  const scene = sceneOf({
    type: 'rect',
    states: { hold: { y: 7 } },
    easing: { end: LINEAR.easing },
    timelineKeyframes: [
      key(100, { x: 0, fill: '#000000', stroke: 'transparent', fontFamily: 'Arial' }, LINEAR),
      key(300, { x: 100, fill: '#ffffff', stroke: '#ffffff', fontFamily: 'Impact' }, LINEAR),
      key(300, { x: 50 }),
      key(3900, { x: 80 }),
    ],
  });
  const at = (time: number) => scene.stateAt(scene.layers[0]!, time);
  // Half of the way from 100 to 300. Numbers and hex colours are mixed, so `fill` is `#808080`;
  // `transparent` and the fonts can't be mixed and have switched to the second value at exactly
  // one half. `y` comes from the hold, as no keyframe names it.
  const halfWay = at(200);
  assert.deepEqual(
    [at(0).x, Math.round(halfWay.x), halfWay.y, halfWay.fill, halfWay.stroke, halfWay.fontFamily, at(300).x],
    [0, 50, 7, '#808080', '#ffffff', 'Impact', 50],
  );
  // The hold ends at 3600. Until then x stays at 50, the value of the second keyframe at 300, and
  // then goes in a straight line to 80 at 3900, which makes 65 at 3750.
  const leaving = [3599, 3600, 3750, 3900, 4100].map((time) => Math.round(at(time).x));
  assert.deepEqual(leaving, [50, 50, 65, 80, 80], 'the hold is over before it goes on');
});

test('a curve may go beyond its ends', () => {
  assert.ok(Math.abs(ease([0, 0, 1, 1], 0.3) - 0.3) < 0.001);
  assert.ok(ease([0.3, 1.8, 0.6, 1], 0.6) > 1);
  // A curve without four numbers counts as none.
  assert.equal(ease([1, 2], 0.4), ease(undefined, 0.4));
});

test('plates grow with their texts, open from their origin and stand in a row', () => {
  const plate = (targetLayerId: string, more = {}) => ({
    dynamicBackground: { enabled: true, targetLayerId, minWidth: 100, ...more },
  });
  const text = { type: 'text', states: { hold: { x: 200, y: 800, fontSize: 50 } } };
  // The rectangles come after their texts here, but each is moved to just under its own, so the
  // scene has plate and text in turn.
  const scene = sceneOf(
    { ...text, content: 'Twelve signs', ...plate('a') },
    { ...text, content: 'Two\nlines', ...plate('b', { flowAfterTargetId: 'a', flowGap: 12, plateOriginX: 'center' }) },
    {
      ...text,
      content: 'Far too long for it',
      ...plate('c', { flowAfterTargetId: 'b', overflow: 'auto-fit', maxWidth: 264 }),
    },
    { id: 'a', type: 'rect' },
    { id: 'b', type: 'rect', states: { hold: { plateWidthScale: 50 } } },
    { id: 'c', type: 'rect' },
  );
  // Looks layers up by id, since their places in the list have changed.
  const boxOf = (id: string) => {
    const { x, y, width, height } = scene.stateAt(scene.layers.find((layer) => layer.id === id)!, 0);
    return [x, y, width, height];
  };
  // Plate and text share one box, hence the pairs below. The widths are the words and 64 of
  // padding: 300 + 64 = 364 and 5 × 25 + 64 = 189. The third would be wider than its maximum and
  // stops at 264.
  const row = scene.layers.map((layer) => scene.plateAt(layer, 0)!.full);
  assert.deepEqual(
    row.map(({ width, height }) => [width, height]),
    [
      [364, 83],
      [364, 83],
      [189, 138],
      [189, 138],
      [264, 64],
      [264, 64],
    ],
  );
  // The second plate begins where the first one ends, plus the gap of 12.
  assert.equal(row[2]!.x, row[0]!.x + 364 + 12);
  // `layer-5` is the rectangle `b`. At half its width and opened from the centre, it begins a
  // quarter of the full width further right.
  assert.deepEqual(boxOf('layer-5'), [row[2]!.x + 189 / 4, row[2]!.y, 189 / 2, 138]);
  // 264 less the padding leaves 200 for 19 letters, and 200 / 9.5 is a little over 21.
  assert.equal(scene.stateAt(scene.layers.find(({ id }) => id === 'layer-3')!, 0).fontSize, 21);
});

test('plates that stand behind each other are both there', () => {
  const text = (targetLayerId: string, flowAfterTargetId: string) => ({
    type: 'text',
    dynamicBackground: { enabled: true, targetLayerId, flowAfterTargetId },
  });
  // Each text flows after the plate of the other, a ring without a first one. All four layers must
  // still get a box.
  const scene = sceneOf(text('a', 'b'), text('b', 'a'), { id: 'a', type: 'rect' }, { id: 'b', type: 'rect' });
  assert.deepEqual(
    scene.layers.map((layer) => scene.plateAt(layer, 0)!.full.x),
    [208, 208, 208, 208],
  );
});

test('words that are longer than their box are cut as ever, or let it grow away from the side where they stand', () => {
  // The words are 10 × 10 = 100 wide in a box of 40, so there are 60 to gain when it may grow.
  const boxOf = (look: object, more: object) => {
    const hold = { x: 100, y: 50, width: 40, height: 20, fontSize: 20, ...look };
    const scene = sceneOf({ type: 'text', content: 'Ten signs.', states: { hold }, ...more });
    const { x, y, width } = scene.stateAt(scene.layers[0]!, 0);
    return [x, y, width].map(Math.round);
  };
  const growing = { growsWithText: true };
  assert.deepEqual(boxOf({ textAlign: 'right' }, {}), [100, 50, 40]);
  // The right edge stays at 140, so x goes to 40. Centred text keeps its middle at 120 and begins
  // at 70, and a box that is already wide enough, as the one of 300, doesn't shrink.
  assert.deepEqual(boxOf({ textAlign: 'right' }, growing), [40, 50, 100]);
  assert.deepEqual(boxOf({ textAlign: 'center' }, growing), [70, 50, 100]);
  assert.deepEqual(boxOf({ textAlign: 'left' }, growing), [100, 50, 100]);
  assert.deepEqual(boxOf({ textAlign: 'left', width: 300 }, growing), [100, 50, 300]);
  // Turned by 90 degrees, the text starts at the top, at y 40. That end stays, so the middle sinks
  // from 60 to 90, and the unturned box around it begins at 70, 80.
  assert.deepEqual(boxOf({ textAlign: 'left', rotation: 90 }, growing), [70, 80, 100], 'it goes on downwards');
});

test('what is seen of a drawing is its words, not the room beside them', () => {
  const text = { type: 'text', content: 'Ten signs.\nTwo' };
  const room = { x: 100, y: 800, width: 1700, height: 200, fontSize: 50 };
  const hidden = { type: 'rect', visible: false };
  const seenOf = (hold: object, ...others: object[]) =>
    sceneOf({ ...text, states: { hold: { ...room, ...hold } } }, hidden, ...others).seenAt(600);
  // Ten letters at 25 make 250. Two lines are 110 high and stand in the middle of 200, so they
  // begin at 800 + 45.
  const words = { width: 250, height: 110, y: 845 };
  assert.deepEqual(seenOf({}), { ...words, x: 100 });
  assert.deepEqual(seenOf({ textAlign: 'right' }), { ...words, x: 1550 });
  const disc = { type: 'ellipse', states: { hold: { x: 40, y: 900, width: 100, height: 50, rotation: 90 } } };
  // The turned disc covers 65 to 115 across and 875 to 975 down. Together with the words, that
  // reaches from 65 to 350 and from 845 to 975.
  assert.deepEqual(seenOf({}, disc), { x: 65, y: 845, width: 285, height: 130 });
  assert.equal(seenOf({ opacity: 0 }), null);
});

test('a scene moves from where it was designed to where it is wanted; at another corner it stands whole', () => {
  // Its lower edge is at 990, 90 above the bottom of a picture of 1080, which is what `designed`
  // says.
  const lowerThird = { x: 100, y: 850, width: 600, height: 140 };
  const designed = { x: 100, y: 90, origin: 'bottom-left' };
  const moved = (wanted: unknown, from: unknown = designed, seen = lowerThird) =>
    placementOffset(wanted, from, () => seen);
  const unplaced = { x: 0, y: 0, origin: 'top-left' };
  assert.deepEqual(moved({ x: 70, y: 70, origin: 'bottom-left' }, unplaced), { x: 70, y: 1010 });
  assert.deepEqual(moved({ x: 'left', y: '5', origin: 'center' }, unplaced), { x: 0, y: 545 });
  assert.deepEqual(moved(null, null), { x: 0, y: 0 });
  // At the same corner only the difference counts: 160 − 100 = 60.
  assert.deepEqual(moved({ ...designed, x: 160 }), { x: 60, y: 0 });

  const placesAt = (width: number) =>
    ['top-left', 'top-right', 'bottom-right', 'center'].map((origin) => {
      const { x, y } = moved({ ...designed, origin }, designed, { ...lowerThird, width });
      // Adds the offset to the original place, so the expected numbers are positions in the
      // picture.
      return [lowerThird.x + x, lowerThird.y + y];
    });
  // From the right the left edge is at 1920 − 100 − 600 = 1220. From the centre it is at 960 + 100
  // − 300 = 760.
  assert.deepEqual(placesAt(600), [
    [100, 90],
    [1220, 90],
    [1220, 850],
    [760, 560],
  ]);
  // Centred, a width of 1800 would begin at 160 and leave the picture, so it is held at 1920 −
  // 1800 = 120.
  assert.deepEqual(
    placesAt(1800).map(([x]) => x),
    [100, 20, 20, 120],
  );
  // From the right it would begin at −80 and is held at 0.
  assert.deepEqual(
    placesAt(1900).map(([x]) => x),
    [20, 0, 0, 20],
    'its other end stays in the picture',
  );
});
