/*
 * Sends a slowly turning view as an NDI video source, 25 pictures a second. The whole panorama is
 * drawn only once, into one wide strip of pixels; a timer then passes on a window of that strip
 * for each picture, a little further to the right each time. One picture counter drives both the
 * window's position and the schedule. The returned camera shares its isOff with the timer, which
 * reads it at each tick, so a change takes effect at the next picture.
 */
import sharp from 'sharp';
import type { NdiBinding } from '../../../app/src/ndi/binding.ts';
import { FOURCC_BGRA, FRAME_TYPE_PROGRESSIVE } from '../../../app/src/ndi/frames.ts';
import { startBinding } from '../../../app/src/ndi/startBinding.ts';

// A camera on a quay that turns slowly and never stands still, as an NDI source.

const WIDTH = 1280;
const HEIGHT = 720;
const FPS = 25;
/**
 * A multiple of STEP, so that a turn ends exactly where it began: 3840 / 4 = 960 pictures, or 38.4
 * seconds at 25 a second.
 */
const AROUND = 3840;
const STEP = 4;

export interface Camera {
  /** As receivers see it. */
  name: string;
  /** It stays in the network and sends nothing. */
  isOff: boolean;
  stop(): Promise<void>;
}

/** Through the binding that Torva itself finds, so that it sees the camera wherever it runs. */
export async function startCamera(name = 'Quay camera', binding?: NdiBinding): Promise<Camera> {
  const { send } = binding ?? (await startBinding(''));
  const sender = await send({ name, clockVideo: false, clockAudio: false });
  const view = await panorama();
  // A row of the strip, (3840 + 1280) * 4 = 20480 bytes, though a picture shows only 5120 of them:
  // the stride leads from one row of the window to the next. The data ends with the last visible
  // pixel, so even the last window, at left = 3836, stays inside the strip.
  const lineStrideBytes = (AROUND + WIDTH) * 4;
  const begun = performance.now();
  let pictures = 0;
  const film = () => {
    const left = (pictures * STEP) % AROUND;
    pictures += 1;
    // Counted from the beginning and not from the picture before, so that delays don't add up:
    // picture 50 is due 2000 ms after begun. It is set before isOff is asked, or the camera could
    // never come back.
    timer = setTimeout(film, begun + (pictures * 1000) / FPS - performance.now());
    if (camera.isOff) return;
    void sender.video({
      xres: WIDTH,
      yres: HEIGHT,
      frameRateN: FPS,
      frameRateD: 1,
      fourCC: FOURCC_BGRA,
      pictureAspectRatio: WIDTH / HEIGHT,
      frameFormatType: FRAME_TYPE_PROGRESSIVE,
      lineStrideBytes,
      timecode: BigInt(Date.now()) * 10_000n,
      unpremultiplyAlpha: false,
      data: view.subarray(left * 4, left * 4 + lineStrideBytes * (HEIGHT - 1) + WIDTH * 4),
    });
  };
  // Not called directly: film assigns timer and reads camera, and neither is initialised until
  // this function has run on.
  let timer = setTimeout(film);
  const camera: Camera = {
    name: sender.sourcename?.() ?? name,
    isOff: false,
    async stop() {
      clearTimeout(timer);
      await sender.destroy?.();
    },
  };
  return camera;
}

/** All around, and as much again as one picture is wide: whoever turns further sees the beginning. */
async function panorama(): Promise<Buffer> {
  const boat = (x: number, y: number, size: number, sail: string) =>
    `<g transform="translate(${x} ${y}) scale(${size})"><path d="M-40 0H44L30 22H-28Z" fill="#16223f"/>
      <path d="M0-8V-92L38-8ZM-5-8V-70L-30-8Z" fill="${sail}"/></g>`;
  // For hills(440, 130, 8), the first is "M0 440q240-156 480 0". The factor stays between 0.2 and
  // 2.2, because the minus sign stands in the text and a negative height would break the path.
  const hills = (y: number, height: number, count: number) =>
    Array.from({ length: count }, (_, at) => {
      const [left, width] = [(at * AROUND) / count, AROUND / count];
      return `M${left} ${y}q${width / 2}-${height * (1.2 + Math.sin(at * 2.4))} ${width} 0`;
    }).join('');
  const scene = `<g id="scene">
    <rect width="${AROUND}" height="440" fill="url(#sky)"/><circle cx="900" cy="330" r="56" fill="#ffe2a8"/>
    <path d="${hills(440, 130, 8)}" fill="#5b5f8f"/><path d="${hills(440, 70, 14)}" fill="#3c4675"/>
    <rect y="440" width="${AROUND}" height="280" fill="url(#sea)"/>
    <path d="M2290 440l16-220h48l16 220Z" fill="#f2efe6"/><path d="M2300 300h60l4 50h-68Z" fill="#d8493f"/>
    <path d="M2302 220v-34h56v34Z" fill="#ffdf8a"/><path d="M2294 186l36-32 36 32Z" fill="#2a335c"/>
    ${boat(420, 500, 1.3, '#fff4e0')}${boat(1320, 470, 0.7, '#ffd9c2')}${boat(1760, 560, 2, '#e8f0ff')}
    ${boat(2800, 490, 1, '#ffe9b0')}${boat(3380, 580, 2.3, '#fff4e0')}
    <path d="M0 690H${AROUND}V720H0Z" fill="#1b2036"/></g>`;
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="${AROUND + WIDTH}" height="${HEIGHT}"><defs>
    <linearGradient id="sky" x2="0" y2="1"><stop stop-color="#33407d"/><stop offset="1" stop-color="#f2a47c"/></linearGradient>
    <linearGradient id="sea" x2="0" y2="1"><stop stop-color="#c98b80"/><stop offset=".2" stop-color="#4b6a94"/>
    <stop offset="1" stop-color="#223a63"/></linearGradient></defs>${scene}<use href="#scene" x="${AROUND}"/></svg>`;
  const { data } = await sharp(Buffer.from(svg)).ensureAlpha().raw().toBuffer({ resolveWithObject: true });
  // This memory isn't cleared, so the loop has to write all four bytes of each pixel. It swaps red
  // and blue, from sharp's RGBA to the BGRA that the sender announces.
  const bgra = Buffer.allocUnsafeSlow(data.length);
  for (let at = 0; at < data.length; at += 4) {
    bgra[at] = data[at + 2]!;
    bgra[at + 1] = data[at + 1]!;
    bgra[at + 2] = data[at]!;
    bgra[at + 3] = 255;
  }
  return bgra;
}
