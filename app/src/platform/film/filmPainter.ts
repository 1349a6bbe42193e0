/*
 * Builds the HTML of a page that holds another one in an iframe within a canvas, and gives
 * pictures of it. `painter.open()` has to come first, as it adds the iframe and the paint handler.
 * `take` then requests a paint, `paint` captures the stage and posts it to a worker, and the
 * worker's answer settles the promise. `isNew` links them: a paint sets it and handing over an
 * image clears it, so `take` gives null if nothing was painted since.
 */
import { canvasesInside } from '../painter/canvasesInside.ts';

/**
 * The page around a page that is filmed. It gives its pictures with their transparency, one when it is asked, and
 * knows when there is no new one.
 */
export function filmPainter(width: number, height: number, scale: number): string {
  // Only the canvas's own size is scaled: 1280 by 720 at scale 2 gives 2560 by 1440 points, shown
  // at 1280 by 720.
  return `<!doctype html>
<style>html, body { margin: 0; background: transparent; overflow: hidden }
  #canvas, #stage, iframe { display: block; width: ${width}px; height: ${height}px; border: 0 }
  #canvas { visibility: hidden } #stage { visibility: visible } /* painted, but never put on a screen */</style>
<canvas id="canvas" width="${width * scale}" height="${height * scale}" layoutsubtree><div id="stage"></div></canvas>
<script>
const canvas = document.getElementById('canvas');
const stage = document.getElementById('stage');
const worker = new Worker(URL.createObjectURL(new Blob([${JSON.stringify(PICTURE_MAKER)}])));
const surface = canvas.transferControlToOffscreen();
worker.postMessage({ surface }, [surface]);

let isNew = true;
let taking = null;

function paint() {
  isNew = true;
  if (!taking) return;
  prepareCanvases();
  const image = canvas.captureElementImage(stage);
  const { resolve, reject } = taking;
  taking = null; // what never rests is painted again before this picture is ready
  worker.onmessage = ({ data }) => {
    if (!data.failure) return resolve(data.picture);
    isNew = true;
    reject(new Error(data.failure));
  };
  worker.postMessage({ image }, [image]);
  isNew = false;
}

const drawn = () => new Promise(requestAnimationFrame);

globalThis.painter = {
  /** Makes the empty frame that the page will be loaded into; false in a browser that can't paint it. */
  open() {
    const page = document.createElement('iframe');
    page.sandbox = 'allow-scripts allow-same-origin allow-forms allow-pointer-lock allow-presentation';
    stage.replaceChildren(page);
    canvas.onpaint = paint;
    return 'captureElementImage' in canvas;
  },
  /** A PNG in Base64; null while the last one still shows everything. */
  async take(isStill) {
    if (!isStill) {
      await drawn();
      await drawn(); // the first one came before the browser painted
    }
    if (!isNew) return null;
    return new Promise((resolve, reject) => {
      taking = { resolve, reject };
      canvas.requestPaint();
    });
  },
};
${canvasesInside}
</script>`;
}

/**
 * Runs in the worker. The first message must bring the surface, each later one an image. A data
 * URL reads `data:image/png;base64,AAAA`, of which only the part after the comma is sent back; an
 * error goes back as `failure`, so that `take` is rejected instead of waiting for ever.
 */
const PICTURE_MAKER = `
let surface, ink;

async function draw(image) {
  ink.clearRect(0, 0, surface.width, surface.height);
  ink.drawElementImage(image, 0, 0);
  image.close();
  const picture = await surface.convertToBlob();
  return new FileReaderSync().readAsDataURL(picture).split(',')[1];
}

onmessage = ({ data }) => {
  if (data.surface) {
    surface = data.surface;
    ink = surface.getContext('2d', { willReadFrequently: true });
    return;
  }
  draw(data.image).then((picture) => postMessage({ picture }), ({ message }) => postMessage({ failure: message }));
};`;
