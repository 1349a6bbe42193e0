import { MOVES } from './FilmDrawings.ts';

const SVG = 'image/svg+xml';
const MOMENT = 0.001;

/**
 * A drawing that an image shows, and that moves by itself. On a canvas each drawing stands at its beginning: so for every
 * picture there is a new one, whose moves have begun so much earlier.
 */
export class DrawingReel {
  /** Seconds. */
  private time = 0;
  /** When each move began; the browser forgets it with the move's end. */
  private readonly starts = new Map<SVGAnimationElement, number>();

  static async open(text: string, image: HTMLImageElement): Promise<DrawingReel | undefined> {
    const drawing = new DOMParser().parseFromString(text, SVG).documentElement as unknown as SVGSVGElement;
    const frame = await openFrame();
    frame.contentDocument!.body.append(drawing);
    if (delayStyles(drawing) || drawing.querySelector(MOVES)) return new DrawingReel(drawing, image);
    frame.remove();
    return undefined;
  }

  private constructor(
    private readonly drawing: SVGSVGElement,
    private readonly image: HTMLImageElement,
  ) {
    drawing.pauseAnimations();
  }

  async advance(ms: number): Promise<ImageBitmap> {
    this.time += ms / 1000;
    const { naturalWidth, naturalHeight, clientWidth, clientHeight } = this.image;
    const size = Math.max(1, Math.min(clientWidth / naturalWidth, clientHeight / naturalHeight));
    const scale = devicePixelRatio * Math.min(size, innerWidth / naturalWidth);
    const canvas = new OffscreenCanvas(naturalWidth * scale, naturalHeight * scale);
    canvas.getContext('2d')!.drawImage(await this.draw(), 0, 0, canvas.width, canvas.height);
    return canvas.transferToImageBitmap();
  }

  private async draw(): Promise<HTMLImageElement> {
    const { drawing, time } = this;
    drawing.setCurrentTime(time);
    const drawn = drawing.cloneNode(true) as SVGSVGElement;
    drawn.style.setProperty('--film-time', `${time}s`);
    const moves = drawing.querySelectorAll<SVGAnimationElement>(MOVES);
    for (const [i, move] of [...drawn.querySelectorAll(MOVES)].entries()) {
      beginEarlier(move, time - this.startOf(moves[i]!), lengthOf(moves[i]!));
    }
    const picture = new Image();
    const loaded = new Promise((resolve, reject) => Object.assign(picture, { onload: resolve, onerror: reject }));
    picture.src = URL.createObjectURL(new Blob([new XMLSerializer().serializeToString(drawn)], { type: SVG }));
    await loaded;
    URL.revokeObjectURL(picture.src);
    return picture;
  }

  /** Never, while it waits for something. */
  private startOf(move: SVGAnimationElement): number {
    try {
      this.starts.set(move, move.getStartTime());
    } catch {}
    return this.starts.get(move) ?? Number.POSITIVE_INFINITY;
  }
}

/** As in an image, a drawing runs no scripts there and loads nothing. */
async function openFrame(): Promise<HTMLIFrameElement> {
  const frame = document.createElement('iframe');
  const rules = "default-src 'none'; style-src 'unsafe-inline'; img-src data:; font-src data:";
  frame.sandbox.add('allow-same-origin');
  frame.srcdoc = `<meta http-equiv="Content-Security-Policy" content="${rules}">`;
  frame.style.cssText = 'position: absolute; width: 0; height: 0; border: 0; visibility: hidden';
  const loaded = new Promise((resolve) => frame.addEventListener('load', resolve, { once: true }));
  document.body.append(frame);
  await loaded;
  return frame;
}

/** False when nothing moves by styles. */
function delayStyles(drawing: SVGSVGElement): boolean {
  const moving = [drawing, ...drawing.querySelectorAll<SVGElement>('*')].filter(
    (element) => getComputedStyle(element).animationName !== 'none',
  );
  for (const element of moving) {
    const delays = getComputedStyle(element).animationDelay.split(',');
    element.style.animationDelay = delays.map((delay) => `calc(${delay} - var(--film-time))`).join();
  }
  return moving.length > 0;
}

/** Has a move begun so many seconds before its drawing. */
function beginEarlier(move: Element, since: number, length: number): void {
  const isOver = since >= length;
  if (since < 0 || (isOver && move.getAttribute('fill') !== 'freeze')) {
    move.remove();
    return;
  }
  for (const limit of ['end', ...(isOver ? ['repeatCount'] : [])]) move.removeAttribute(limit);
  move.setAttribute('begin', `${-since}s`);
  // One that is over before the drawing begins would not count.
  if (isOver) move.setAttribute('dur', `${since + MOMENT}s`);
}

function lengthOf(move: SVGAnimationElement): number {
  const times = move.getAttribute('repeatCount') ?? '1';
  try {
    return times === 'indefinite' ? Number.POSITIVE_INFINITY : move.getSimpleDuration() * Number(times);
  } catch {
    return Number.POSITIVE_INFINITY;
  }
}
