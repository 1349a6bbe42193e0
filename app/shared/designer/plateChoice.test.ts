import assert from 'node:assert/strict';
import { test } from 'node:test';
import { withAdded, withoutLayers } from './arrange.ts';
import { emptyDocument, newLayer } from './newLayer.ts';
import { withFreedPlates, withNewPlate } from './plateChoice.ts';
import { Scene } from './Scene.ts';
import { stateOf } from './tracks.ts';

test('a plate that loses its text stays as it was seen, and comes and goes like a new layer', () => {
  const empty = emptyDocument();
  const name = newLayer(empty, 'text', { x: 130, y: 850, width: 1694, height: 72 }, { content: 'Twelve signs' });
  const plated = withNewPlate(withAdded(empty, name), name);
  // Every letter is half as wide as it is high.
  const scene = new Scene(plated, {
    textOf: ({ content }) => content,
    widthOf: (line, { size }) => (line.length * size) / 2,
  });
  const { layers, durations } = withFreedPlates(withoutLayers(plated, [name.id]), scene);
  const looks = [0, 600, 3600, 4100].map((time) => stateOf(layers[0]!, { time, durations }));
  const { x, y, width, height } = looks[1]!;
  assert.deepEqual([x, y, width, height], [98, 836, 388, 88]);
  assert.deepEqual(
    looks.map(({ opacity, plateWidthScale }) => [opacity, plateWidthScale]),
    [
      [0, 100],
      [100, 100],
      [100, 100],
      [0, 100],
    ],
  );
});
