/*
 * Checks how edits to a layer's keyframes show in the state drawn at a given time. A layer goes
 * through an edit that returns a new layer, and its state is then sampled before, within and after
 * the hold. The tests share one document and one disc, so they rely on edits leaving their input
 * as it was.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type DesignerDocument, type DesignerLayer, totalOf } from './document.ts';
import { momentIn, withDurations } from './durations.ts';
import type { DesignerLayerState } from './layerState.ts';
import { emptyDocument, newLayer } from './newLayer.ts';
import { sanitizeDesignerDocument } from './sanitizeDocument.ts';
import { reachOf, stateOf, tracksOf, withKeysMoved, withKeysToggled, withPathMoved, withValues } from './tracks.ts';

const document = emptyDocument();
const { durations } = document; // 600, 3000, 500
const disc = newLayer(document, 'ellipse', { x: 100, opacity: 80 });
/**
 * Indexes matter below: 0 is the first moment, 2 and 4 are the edges of the hold (600 and 600 +
 * 3000), 3 lies inside it and 6 is the total.
 */
const TIMES = [0, 300, 600, 2000, 3600, 3850, 4100];

const at = (layer: DesignerLayer, name: keyof DesignerLayerState, within: DesignerDocument = document) =>
  TIMES.map((time) => Math.round(Number(stateOf(layer, { time, durations: within.durations })[name])));
const set = (layer: DesignerLayer, time: number, values: Partial<DesignerLayerState>) =>
  withValues(layer, values, { time, durations });

test('a change in the hold holds everywhere, one before or after it is for that moment, and the hold stays', () => {
  assert.deepEqual(
    at(disc, 'opacity').filter((_, i) => i % 2 === 0),
    [0, 80, 80, 0],
  );
  // `x` has no keyframes yet, so its new value counts everywhere; `opacity` has them, so only
  // those of the hold change and both ends stay at 0.
  const moved = set(disc, 2000, { x: 400, opacity: 50 });
  assert.deepEqual(at(moved, 'x'), [400, 400, 400, 400, 400, 400, 400]);
  assert.deepEqual([at(moved, 'opacity')[0], at(moved, 'opacity')[3], at(moved, 'opacity')[6]], [0, 50, 0]);

  // Each call also pins 400 at the near edge of the hold, 600 or 3600, so that the slide doesn't
  // reach into it.
  const sliding = set(set(moved, 0, { x: -300 }), 4100, { x: 2000 });
  const xs = at(sliding, 'x');
  assert.deepEqual([xs[0], xs[2], xs[3], xs[4], xs[6]], [-300, 400, 400, 400, 2000]);
  const elsewhere = at(withPathMoved(sliding, { x: 50, y: 0 }, durations), 'x');
  assert.deepEqual([elsewhere[0], elsewhere[2], elsewhere[6]], [-250, 450, 2050]);
  const [, , held, , , , last] = at(set(sliding, 600, { x: 500 }), 'x');
  assert.deepEqual([held, last], [500, 2000]);
  // A keyframe at 600 already follows, so only the one at 300 is added and `x` comes back from 450
  // to 400.
  const overshooting = at(set(sliding, 300, { x: 450 }), 'x');
  assert.deepEqual(overshooting.slice(0, 5), [-300, 450, 400, 400, 400]);
});

test('it is known beforehand what a change will do', () => {
  const reaches = (layer: DesignerLayer, name: keyof DesignerLayerState) =>
    [0, 600, 2000, 4100].map((time) => reachOf(tracksOf(layer, durations), name, { time, durations }));
  assert.deepEqual(reaches(disc, 'x'), ['moment', 'always', 'always', 'moment']);
  assert.deepEqual(reaches(disc, 'opacity'), ['moment', 'hold', 'hold', 'moment']);
  assert.deepEqual(reaches(disc, 'fontFamily'), ['always', 'always', 'always', 'always']);
  // One keyframe strictly inside the hold is enough: from then on a change counts for a moment at
  // any time, even at 0.
  const gliding = withKeysToggled(disc, ['x'], { time: 1000, durations });
  assert.deepEqual(reaches(gliding, 'x'), ['moment', 'moment', 'moment', 'moment']);
});

test('what has no keyframe is the same in all of them, also after a save', () => {
  const shaded = set(set(disc, 600, { dropShadowEnabled: true, fill: '#123456' }), 0, { x: 0 });
  const saved = sanitizeDesignerDocument({ ...document, layers: [shaded] }, 'Disc').layers[0]!;
  for (const time of TIMES) {
    assert.deepEqual(stateOf(saved, { time, durations }), stateOf(shaded, { time, durations }));
    assert.equal(stateOf(saved, { time, durations }).dropShadowEnabled, true);
  }
});

test('keyframes come, move and go; without the last one a property stays as it is', () => {
  const key = { time: 1000, durations };
  const held = withKeysToggled(disc, ['x'], key);
  const moving = set(withKeysToggled(held, ['x'], { time: 3000, durations }), 3000, { x: 200 });
  assert.deepEqual([at(moving, 'x')[2], at(moving, 'x')[4]], [100, 200]);
  // Toggling where a keyframe stands removes it; once the track is empty, `x` takes the value of
  // the hold, 100, everywhere.
  const still = withKeysToggled(withKeysToggled(moving, ['x'], { time: 3000, durations }), ['x'], key);
  assert.deepEqual(at(still, 'x'), at(disc, 'x'));
  assert.deepEqual(still.timelineKeyframes, disc.timelineKeyframes);
  const late = withKeysMoved(disc, { time: 0 }, 300, durations);
  assert.deepEqual(at(late, 'opacity').slice(0, 3), [0, 0, 80]);
});

test('longer parts take their movements along', () => {
  const longer = withDurations({ ...document, layers: [disc] }, { start: 1200, hold: 1000, end: 1000 });
  const [layer] = longer.layers;
  const { stateAt } = { stateAt: (time: number) => stateOf(layer!, { time, durations: longer.durations }).opacity };
  // 600 of 1200 is halfway in, as 300 of 600 was.
  assert.equal(stateAt(600), stateOf(disc, { time: 300, durations }).opacity);
  assert.deepEqual([stateAt(1200), stateAt(2200), stateAt(totalOf(longer.durations))], [80, 80, 0]);
});

test('with other lengths one stands in the same part, also at its very edge', () => {
  const after = { start: 100, hold: 5000, end: 20 };
  const there = (time: number) => momentIn(after, { time, durations });
  // 599 would be 99.8 and 3601 would be 5100.04; they give 99 and 5101, as rounding to the nearest
  // would put both on the hold's edges.
  assert.deepEqual([0, 300, 599, 600, 3600, 3601, 4100].map(there), [0, 50, 99, 100, 5100, 5101, 5120]);
});
