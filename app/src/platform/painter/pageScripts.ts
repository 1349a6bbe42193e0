/** Bytes before the first picture in the frame file: a name to find it by, then one byte for each slot in use. */
export const HEADER_BYTES = 4096;
/**
 * The token is a random UUID without its hyphens: 36 characters less 4 leave 32 hex digits, one
 * byte each in UTF-8. It names the file and also stands at offset 0, and painted tells it, so a
 * reader can know the file by its first bytes. The slot flags start directly behind it: if the
 * token's form changes, this number must change too, or freeSlot would read digits as flags and
 * take slots for filled.
 */
export const TOKEN_BYTES = 32;
/**
 * Slot n has its flag at byte 32 + n and its picture at 4096 + n * width * height * 4. At 1920 by
 * 1080 a picture takes 8294400 bytes, so slot 1 starts at 8298496. A flag of 0 means free, 1 means
 * filled; the writer only sets it to 1, so whoever reads the picture must set it back to 0. While
 * all are filled, freeSlot looks again every 4 ms and no further picture is drawn. The lowest free
 * slot is taken, so slot numbers don't tell the order of pictures.
 */
export const SLOTS = 3;
/**
 * A picture is drawn in strips, and each fits into memory that the browser's allocator keeps for the next one. From
 * about a megabyte on it takes new memory from the system every time, which costs more than the drawing.
 */
const STRIP_BYTES = 512 * 1024;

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

/**
 * The page around the painted page. Chromium's HTML-in-canvas gives the picture with its transparency and says when
 * something changed. The pictures leave through a file that both sides have in memory: no other road out of a page
 * carries 8 MB fifty times a second.
 */
export function painterPage(width: number, height: number, fps: number): string {
  // Rows in a strip: as many as fit into STRIP_BYTES at four bytes a point, but no more than the
  // picture has. 1920 points take 7680 bytes a row, so 68 rows fit, and 1080 rows need 16 strips,
  // the last with 60. At 640 by 100, 204 rows would fit, so one strip of 100 does. The width must
  // not exceed 131072, or a strip would have no rows and the writer's loop would not advance.
  const strip = Math.min(height, Math.floor(STRIP_BYTES / (width * 4)));
  // The canvas is one strip high while the stage keeps its full height, as the worker draws the
  // captured stage piece by piece. At 25 pictures a second the interval is 40 ms: with due at
  // 1120, a paint at 1117 passes, since it isn't before 1112, and due moves to 1160, so early
  // pictures don't raise the rate. capture skips this pacing but still waits for the worker's
  // message; isLate then brings back the paint that was turned away. Image and film picture are
  // transferred, so closing them is up to the worker.
  return `<!doctype html>
<style>html, body { margin: 0; background: transparent; overflow: hidden }
  #stage, iframe { display: block; width: ${width}px; height: ${height}px; border: 0 }
  #canvas { display: block; visibility: hidden } #stage { visibility: visible } /* painted, but never put on a screen */</style>
<canvas id="canvas" width="${width}" height="${strip}" layoutsubtree><div id="stage"></div></canvas>
<script>
const canvas = document.getElementById('canvas');
const stage = document.getElementById('stage');
const worker = new Worker(URL.createObjectURL(new Blob([${JSON.stringify(pictureWriter(width, height, strip))}])));
const surface = canvas.transferControlToOffscreen();
worker.postMessage({ surface }, [surface]);

let interval = 1000 / ${fps};
let due = 0;
let later = 0;
let isWanted = false;
let wanted = 0;
// A computer that is too slow shows fewer pictures, never old ones: each waits until the one before is being drawn.
let isWaiting = false;
let isLate = false;

// A page would have Chromium take 16 MB of new memory for every picture of a film. So one that fills the picture is hidden
// in its page, and lies here under all that the page shows.
let film = null;
globalThis.paintUnder = (video) => {
  film = video;
  const picture = pictureOfFilm();
  if (!picture) film = null;
  picture?.close();
  const follow = () => {
    if (film !== video) return;
    repaint();
    video.requestVideoFrameCallback(follow);
  };
  if (film) follow();
  else repaint();
  return film !== null;
};

/** Nothing when there is none of the right size that lies in this memory. */
function pictureOfFilm() {
  // its page may have been loaded anew
  if (!film?.isConnected || !film.ownerDocument.defaultView) film = null;
  if (!film) return null;
  let picture;
  try {
    picture = new VideoFrame(film);
  } catch {
    return null;
  }
  const { format, visibleRect, displayWidth, displayHeight, rotation } = picture;
  const sizes = [visibleRect.width, visibleRect.height, displayWidth, displayHeight];
  const isWhole = String(sizes) === '${[width, height, width, height]}';
  if (format === 'I420' && isWhole && !rotation) return picture;
  picture.close();
  return null;
}

worker.onmessage = () => {
  isWaiting = false;
  if (isLate) repaint();
};

function paint() {
  const now = performance.now();
  if (!isWanted && now < due - 8) { // half a screen frame of grace keeps 25 from becoming 20
    later ||= setTimeout(repaint, due - now);
    return;
  }
  isLate = isWaiting;
  if (isWaiting) return;
  isWaiting = true;
  due = Math.max(due + interval, now);
  prepareCanvases();
  const image = canvas.captureElementImage(stage);
  const under = pictureOfFilm(); // without a new one, the last one stands
  worker.postMessage({ image, wanted, hasFilm: film !== null, under }, under ? [image, under] : [image]);
  isWanted = false;
}

function repaint() {
  clearTimeout(later);
  later = 0;
  canvas.requestPaint();
}

globalThis.painter = {
  setFps(fps) { interval = 1000 / fps; due = 0; repaint(); },
  capture(number) { wanted = number; isWanted = true; repaint(); },
  /** Makes the empty frame that the page will be loaded into; false in a browser that can't paint it. */
  open() {
    const page = document.createElement('iframe');
    page.allow = 'autoplay; camera';
    // Everything but opening windows and leaving this frame.
    page.sandbox = 'allow-scripts allow-same-origin allow-forms allow-modals allow-pointer-lock allow-presentation';
    stage.replaceChildren(page);
    canvas.onpaint = paint;
    return 'captureElementImage' in canvas;
  },
};

${canvasesInside}</script>`;
}

/** Draws and writes beside the painter page, so that 8 MB never stop the page's animations. */
function pictureWriter(width: number, height: number, strip: number): string {
  // The first message must bring the surface, later ones bring pictures. One write loop runs at a
  // time, guarded by writing, since all draws share picture and surface. It finds a slot before it
  // takes next, then posts 'taken', so the page may send another while this one is drawn. Each
  // strip is drawn shifted up by top: at 1920 by 1080, the one from row 68 fills bytes 522240 to
  // 1044479. The flag is written after the picture, so a reader that sees 1 finds it whole.
  // putImageData replaces what the last strip left; without a film, clearRect must.
  return `
const picture = new Uint8Array(${width * height * 4});
let filmed = null;
const used = new Uint8Array(${SLOTS});
const file = open();
let surface, ink;
let next = null;
let writing = false;

async function open() {
  const folder = await navigator.storage.getDirectory();
  const token = crypto.randomUUID().replaceAll('-', '');
  const file = await (await folder.getFileHandle(token, { create: true })).createSyncAccessHandle();
  file.truncate(${HEADER_BYTES} + ${SLOTS} * picture.length);
  file.write(new TextEncoder().encode(token), { at: 0 });
  painted(JSON.stringify({ token }));
  return file;
}

async function freeSlot(file) {
  for (;;) {
    file.read(used, { at: ${TOKEN_BYTES} });
    const slot = used.indexOf(0);
    if (slot >= 0) return slot;
    await new Promise((resolve) => setTimeout(resolve, 4));
  }
}

async function draw({ image, hasFilm, under }) {
  if (hasFilm) filmed ??= new ImageData(${width}, ${height});
  // all at once: each call waits for another thread, and a busy computer lets it wait
  if (under) await under.copyTo(filmed.data, { format: 'RGBA' });
  for (let top = 0; top < ${height}; top += ${strip}) {
    const rows = Math.min(${strip}, ${height} - top);
    if (hasFilm) ink.putImageData(filmed, 0, -top);
    else ink.clearRect(0, 0, ${width}, ${strip});
    ink.drawElementImage(image, 0, -top);
    const frame = new VideoFrame(surface, { timestamp: 0 });
    const target = picture.subarray(top * ${width * 4}, (top + rows) * ${width * 4});
    // Named, its own order of colours would be converted too, in another thread that a busy computer lets wait.
    const format = frame.format === 'BGRA' ? undefined : 'BGRA';
    await frame.copyTo(target, { format, rect: { x: 0, y: 0, width: ${width}, height: rows } });
    frame.close();
  }
  image.close();
  under?.close();
}

async function write() {
  writing = true;
  while (next) {
    const slot = await freeSlot(await file);
    const due = next;
    next = null;
    postMessage('taken');
    await draw(due);
    (await file).write(picture, { at: ${HEADER_BYTES} + slot * picture.length });
    (await file).write(Uint8Array.of(1), { at: ${TOKEN_BYTES} + slot });
    painted(JSON.stringify({ slot, wanted: due.wanted }));
  }
  writing = false;
}

onmessage = ({ data }) => {
  if (data.surface) {
    surface = data.surface;
    ink = surface.getContext('2d', { willReadFrequently: true });
    return;
  }
  next = data;
  if (!writing) write().catch(({ message }) => painted(JSON.stringify({ failure: message })));
};`;
}

/** Runs in every frame of a painted page before its own scripts. */
export const insidePaintedPage = `(() => {
  // A canvas at an offset is only drawn where it belongs when it has a transform of its own.
  const getContext = HTMLCanvasElement.prototype.getContext;
  HTMLCanvasElement.prototype.getContext = function (...kind) {
    if (!this.style.translate) this.style.translate = '0px';
    try { top.canvasInUse?.(this); } catch {}
    return getContext.apply(this, kind);
  };

  const shown = ['img', 'image', 'css', 'video', 'iframe'];
  new PerformanceObserver((loaded) => {
    for (const { name, initiatorType } of loaded.getEntries()) {
      const { protocol, origin, pathname } = new URL(name);
      const isForeign = protocol.startsWith('http') && origin !== location.origin;
      if (isForeign && shown.includes(initiatorType) && !/\\.(woff2?|ttf|otf)$/.test(pathname)) pictureMissing(name);
    }
  }).observe({ type: 'resource', buffered: true });
})()`;
