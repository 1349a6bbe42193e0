/*
 * Checks the plate functions by what a scene shows, not by the settings they write. A scene with a
 * made-up letter width makes each measure predictable, and the boxes seen in it are compared
 * before and after a change, or with longer text put in. The last test reads the layer states at
 * chosen times instead, because there the text is gone.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { withAdded, withoutLayers } from './arrange.ts';
import type { DesignerDocument } from './document.ts';
import { emptyDocument, newLayer } from './newLayer.ts';
import { withAlign, withFreedPlates, withNewPlate, withPlate } from './plateChoice.ts';
import { Scene } from './Scene.ts';
import { stateOf } from './tracks.ts';

/** Every letter is half as wide as it is high. */
const sceneOf = (document: DesignerDocument, more = '') =>
  new Scene(document, {
    // Text added here reaches the scene only, so the document stays the same while its text gets
    // longer.
    textOf: ({ content }) => content + more,
    widthOf: (line, { size }) => (line.length * size) / 2,
  });

/** Where everything is seen in the hold, as x, y, width and height. */
function seen(document: DesignerDocument, more?: string) {
  const scene = sceneOf(document, more);
  const boxes = scene.layers.map((layer) => {
    const { x, y, width, height } = layer.type === 'text' ? scene.wordsOf(layer, 600) : scene.stateAt(layer, 600);
    // Boxes are kept by layer name, so two layers of the same name would overwrite each other.
    return [layer.name, [x, y, width, height].map(Math.round)];
  });
  return Object.fromEntries(boxes) as Record<string, number[]>;
}

test('a rectangle that becomes the plate of a text on it moves nothing, covers nothing, and grows with the text', () => {
  const drawn = [
    ['Plate', 'rect', { x: 200, y: 820, width: 700, height: 160 }],
    ['Logo', 'image', { x: 800, y: 850, width: 80, height: 80 }],
    ['Role', 'text', { x: 240, y: 910, width: 900, height: 50, fontSize: 32 }],
    ['Name', 'text', { x: 240, y: 835, width: 900, height: 72 }],
  ] as const;
  const document = drawn.reduce(
    (before, [name, type, look]) => withAdded(before, newLayer(before, type, look, { name, content: 'Ada Berg' })),
    emptyDocument(),
  );
  // The name's middle is at 871 and the rectangle's at 900, so the whole plate is 2 × 109 = 218
  // high, and only its lower 160 is drawn, which is the old rectangle.
  const plated = withPlate(document, document.layers[3]!, document.layers[0]!);
  assert.deepEqual(seen(plated), seen(document));
  // Comparing objects ignores the order of their keys, so the stack needs its own check: the name
  // drops to just above its plate, under the logo and the role.
  assert.deepEqual(
    plated.layers.map(({ name }) => name),
    ['Plate', 'Name', 'Logo', 'Role'],
  );
  // The text began 40 from the side, which becomes the padding: 29 characters of 27 plus 2 × 40
  // make 863.
  assert.deepEqual(seen(plated, ' of the outer harbour').Plate, [200, 820, 863, 160]);
});

test('the plate of a text stands at the side or in the middle of the box in which that was drawn, and grows from there', () => {
  const drawn = (x: number, y: number, width: number) => {
    const empty = emptyDocument();
    const given = { name: 'Name', content: 'Ada Berg', growsWithText: true } as const;
    return withAdded(empty, newLayer(empty, 'text', { x, y, width, height: 80, fontSize: 60 }, given));
  };
  /** Where the plate stands by its side, and whether it stays in the picture: with short, long and endless names. */
  const standsAt = (document: DesignerDocument, plate: string) =>
    (['left', 'center', 'right'] as const).map((side, i) => {
      const text = document.layers.find(({ name }) => name === 'Name')!;
      const aligned = withAlign(document, text, side, { time: 600, durations: document.durations });
      return ['', ' of the outer harbour', ' of the outer harbour'.repeat(9)].map((more) => {
        const [x = 0, , width = 0] = seen(aligned, more)[plate]!;
        // Gives the left edge, the middle or the right edge, depending on the side, and false once
        // the plate leaves the safe area, so a plate that runs out of room can't match a number.
        return x >= 96 && x + width <= 1824 && x + (i * width) / 2;
      });
    });
  const free = drawn(660, 780, 600);
  const everywhere = (...places: number[]) => places.map((place) => [place, place, place]);
  // The drawn box runs from 660 to 1260; with 32 of padding its plate runs from 628 to 1292, with
  // 960 in the middle.
  assert.deepEqual(standsAt(withNewPlate(free, free.layers[0]!), 'Name plate'), everywhere(628, 960, 1292));

  const text = drawn(700, 800, 300);
  const box = newLayer(text, 'rect', { x: 500, y: 780, width: 800, height: 120 }, { name: 'Box' });
  // Here the points are those of the rectangle, 500 to 1300, not of the narrower text drawn on it.
  assert.deepEqual(standsAt(withPlate(withAdded(text, box), text.layers[0]!, box), 'Box'), everywhere(500, 900, 1300));
});

test('a plate that loses its text stays as it was seen, and comes and goes like a new layer', () => {
  const empty = emptyDocument();
  const name = newLayer(empty, 'text', { x: 130, y: 850, width: 1694, height: 72 }, { content: 'Twelve signs' });
  const plated = withNewPlate(withAdded(empty, name), name);
  const scene = sceneOf(plated);
  // The scene must come from before the removal, since only there does the plate still have a text
  // to be measured by.
  const { layers, durations } = withFreedPlates(withoutLayers(plated, [name.id]), scene);
  // The beginning, both ends of the hold, and the end of the timeline.
  const looks = [0, 600, 3600, 4100].map((time) => stateOf(layers[0]!, { time, durations }));
  const { x, y, width, height } = looks[1]!;
  // Twelve characters of 27 plus 2 × 32 make 388; one line of 54 × 1.1 plus 2 × 14 is 87.4,
  // rounded up to 88.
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
