import { DrawingReel } from './DrawingReel.ts';

/** Browsers show what asks for less time than this a little longer. */
const SHORTEST_MS = 11;
const USUAL_MS = 100;

interface Reel {
  /** What is shown so much later, unless it is the same picture. */
  advance(ms: number): Promise<ImageBitmap | undefined>;
}

interface Seen {
  address: string;
  /** Of an image that moves. */
  reel?: Reel | undefined;
  picture?: HTMLImageElement;
}

/** Images inside a graphic that move, such as GIFs. In a film each shows one of its pictures after the other by hand. */
export class FilmImages {
  private readonly seen = new WeakMap<HTMLImageElement, Seen>();

  /** Those that are new begin when they are told to. */
  async hold(found: HTMLImageElement[]): Promise<void> {
    const isNew = (image: HTMLImageElement) =>
      image.complete && image.naturalWidth > 0 && image.currentSrc !== this.seen.get(image)?.address;
    await Promise.all(found.filter(isNew).map((image) => this.begin(image)));
  }

  /** Plays them on by so much, and gives how many show another picture. */
  async advance(ms: number, found: HTMLImageElement[]): Promise<number> {
    const shown = await Promise.all(found.map((image) => playOn(image, this.seen.get(image), ms)));
    return shown.filter(Boolean).length;
  }

  private async begin(image: HTMLImageElement): Promise<void> {
    const address = image.currentSrc;
    if (this.seen.get(image)?.reel) image.style.content = '';
    const seen: Seen = { address, reel: await openReel(image).catch(() => undefined) }; // some can only be looked at
    this.seen.set(image, seen);
    await playOn(image, seen, 0);
  }
}

async function playOn(image: HTMLImageElement, seen: Seen | undefined, ms: number): Promise<boolean> {
  const shown = await seen?.reel?.advance(ms).catch(() => undefined); // a broken one stands still
  if (!seen || !shown) return false;
  const density = shown.width / image.naturalWidth;
  const canvas = new OffscreenCanvas(shown.width, shown.height);
  canvas.getContext('bitmaprenderer')!.transferFromImageBitmap(shown);
  const picture = image.ownerDocument.createElement('img');
  picture.src = URL.createObjectURL(await canvas.convertToBlob());
  await picture.decode();
  image.style.content = `image-set(url(${picture.src}) ${density}x)`;
  if (seen.picture) URL.revokeObjectURL(seen.picture.src);
  seen.picture = picture;
  return true;
}

async function openReel(image: HTMLImageElement): Promise<Reel | undefined> {
  const file = await (await fetch(image.currentSrc, { cache: 'force-cache' })).blob();
  if (file.type === 'image/svg+xml') return DrawingReel.open(await file.text(), image);
  if (!(await ImageDecoder.isTypeSupported(file.type))) return undefined;
  const decoder = new ImageDecoder({ data: await file.arrayBuffer(), type: file.type });
  await Promise.all([decoder.completed, decoder.tracks.ready]);
  if (decoder.tracks.selectedTrack?.animated) return new PictureReel(decoder, decoder.tracks.selectedTrack);
  decoder.close();
  return undefined;
}

class PictureReel {
  private next = 0;
  /** Milliseconds that its picture is still shown. */
  private left = 0;

  constructor(
    private readonly decoder: ImageDecoder,
    private readonly track: ImageTrack,
  ) {}

  async advance(ms: number): Promise<ImageBitmap | undefined> {
    const { frameCount, repetitionCount } = this.track;
    let shown: VideoFrame | undefined;
    for (this.left -= ms; this.left <= 0 && this.next < frameCount * (repetitionCount + 1); this.next++) {
      shown?.close();
      shown = (await this.decoder.decode({ frameIndex: this.next % frameCount })).image;
      const length = (shown.duration ?? 0) / 1000;
      this.left += length < SHORTEST_MS ? USUAL_MS : length;
    }
    return shown && createImageBitmap(shown).finally(() => shown.close());
  }
}
