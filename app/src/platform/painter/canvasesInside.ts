/** Belongs into every painter page, which calls `prepareCanvases` before it takes a picture. */
export const canvasesInside = `
const canvases = new Set();
const known = new WeakSet();
globalThis.canvasInUse = (canvas) => {
  if (!known.has(canvas)) canvases.add(new WeakRef(canvas));
  known.add(canvas);
};

function prepareCanvases() {
  let points = 0;
  for (const reference of canvases) {
    const canvas = reference.deref();
    if (canvas) {
      fit(canvas);
      points += canvas.width * canvas.height;
    } else canvases.delete(reference);
  }
  // Chromium keeps what each picture shows of a canvas until it cleans up, but doesn't count it: gigabytes would gather,
  // and hold up the picture when they go at last. So a part of that is taken once more, untouched, where it does count.
  if (points > 0) new ArrayBuffer(points);
}

// Chromium draws a canvas inside the canvas at its own size, whatever size its box has.
function fit(inner) {
  const scale = inner.clientWidth && inner.width ? inner.clientWidth / inner.width + ' ' + inner.clientHeight / inner.height : '1 1';
  if (scale === (inner.painterScale ?? '1 1')) return;
  inner.painterScale = scale;
  Object.assign(inner.style, { overflow: 'visible', transformOrigin: '0 0', scale });
}
`;
