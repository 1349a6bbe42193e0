import { canvasesInside } from './canvasesInside.ts';
import { pictureWriter } from './pictureWriter.ts';

/**
 * A picture is drawn in strips, and each fits into memory that the browser's allocator keeps for the next one. From
 * about a megabyte on it takes new memory from the system every time, which costs more than the drawing.
 */
const STRIP_BYTES = 512 * 1024;

/**
 * The page around the painted page. Chromium's HTML-in-canvas gives the picture with its transparency and says when
 * something changed. The pictures leave through a file that both sides have in memory: no other road out of a page
 * carries 8 MB fifty times a second.
 */
export function painterPage(width: number, height: number, fps: number): string {
  const strip = Math.min(height, Math.floor(STRIP_BYTES / (width * 4)));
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
let isNew = false;
globalThis.paintUnder = (video) => {
  film = video;
  isNew = true;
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

worker.onmessage = ({ data }) => {
  if (data === 'late') {
    repaint();
    return;
  }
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
  const opacity = film ? Number(getComputedStyle(film).opacity) : 0;
  worker.postMessage({ image, wanted, hasFilm: film !== null, isNew, under, opacity }, under ? [image, under] : [image]);
  isNew = false;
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
