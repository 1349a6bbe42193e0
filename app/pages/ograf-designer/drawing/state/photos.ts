/*
 * Reads picture files in the browser and turns them into data URLs, which a drawing can carry
 * within itself. A file is decoded under a temporary object URL, measured against a largest size,
 * painted anew where its size, weight or format calls for it, and then encoded. Pictures for the
 * canvas become image layers, one file after the other, so later ones lie in front.
 */
import { CANVAS } from '../../../../shared/designer/document.ts';
import { board } from './board.ts';
import { draw } from './edits.ts';

/** Up to this size a save carries a picture as it is. */
const LIGHT_BYTES = 1_000_000;
const ACCEPTED = /^image\//;

interface Photo {
  source: string;
  width: number;
  height: number;
}

/** Lays pictures on the canvas, around a point or in the middle. */
export async function addPhotos(files: readonly File[], at?: { x: number; y: number }): Promise<void> {
  for (const file of files.filter(({ type }) => ACCEPTED.test(type))) {
    // Caught for each file, so one that can't be decoded leaves a notice and the rest still
    // arrive.
    try {
      const { source, width, height } = await readPhoto(file);
      const middle = at ?? { x: CANVAS.width / 2, y: CANVAS.height / 2 };
      // A picture that spans the canvas in one direction is centred on it, whatever the point.
      // Others lie around the point: 400 by 200 at 700, 500 gets its corner at 500, 400.
      const fits = width === CANVAS.width || height === CANVAS.height;
      const [x, y] = fits
        ? [(CANVAS.width - width) / 2, (CANVAS.height - height) / 2]
        : [middle.x - width / 2, middle.y - height / 2];
      // Only the last extension goes: "a.b.png" becomes "a.b". Nothing is left of ".png", and then
      // no name is passed on.
      const name = file.name.replace(/\.\w+$/, '').slice(0, 80);
      draw(
        'image',
        { x: Math.round(x), y: Math.round(y), width, height, roundness: 0 },
        { imageSrc: source, ...(name && { name }) },
      );
    } catch {
      board.set({ notice: `${file.name} is no picture that can be shown.` });
    }
  }
}

/** As large as the canvas at most, and light. What is light anyway loses nothing, nor does a logo that has to shrink. */
export const readPhoto = (file: File): Promise<Photo> =>
  opened(file, async (image) => {
    const size = fitted(image, CANVAS);
    return { ...size, source: await addressOf(await lightPicture(file, image, size)) };
  });

const VECTOR = 'image/svg+xml';
/** What a graphic can carry. */
const KEPT = [VECTOR, 'image/png', 'image/jpeg', 'image/webp'];

async function lightPicture(file: File, image: HTMLImageElement, size: Size): Promise<Blob> {
  const isLight = ({ size: bytes }: Blob) => bytes <= LIGHT_BYTES;
  const isFitting = file.type === VECTOR || size.width === image.naturalWidth;
  if (isFitting && isLight(file) && KEPT.includes(file.type)) return file;
  // A PNG that had to shrink is tried as PNG first, which loses no detail, and becomes WebP only
  // if that is too heavy.
  const exact = file.type === 'image/png' && !isFitting && (await painted(image, size, 'image/png'));
  return exact && isLight(exact) ? exact : painted(image, size, 'image/webp');
}

const EXAMPLE_SIZE = { width: 1280, height: 1280 };

/** To be looked at by others, who may know neither transparency nor newer formats. */
export const readExample = (file: File): Promise<string> =>
  opened(file, async (image) => addressOf(await painted(image, fitted(image, EXAMPLE_SIZE), 'image/jpeg', '#808080')));

async function opened<Read>(file: File, read: (image: HTMLImageElement) => Promise<Read>): Promise<Read> {
  const image = new Image();
  image.src = URL.createObjectURL(file);
  try {
    await image.decode();
    // The await matters: without it the address would be revoked while the picture is still being
    // read.
    return await read(image);
  } finally {
    URL.revokeObjectURL(image.src);
  }
}

type Size = Pick<Photo, 'width' | 'height'>;

function fitted({ naturalWidth, naturalHeight }: HTMLImageElement, most: Size): Size {
  // A vector picture without a size of its own may report 0, and then counts as large as the
  // canvas.
  const [width, height] = [naturalWidth || CANVAS.width, naturalHeight || CANVAS.height];
  // Never above 1, so small pictures aren't enlarged. Within 1280 by 1280, 2560 by 1920 is halved
  // to 1280 by 960.
  const scale = Math.min(1, most.width / width, most.height / height);
  return { width: Math.max(1, Math.round(width * scale)), height: Math.max(1, Math.round(height * scale)) };
}

async function painted(image: HTMLImageElement, size: Size, format: string, ground = 'transparent'): Promise<Blob> {
  const canvas = Object.assign(document.createElement('canvas'), size);
  const pen = canvas.getContext('2d')!;
  pen.imageSmoothingQuality = 'high';
  pen.fillStyle = ground;
  pen.fillRect(0, 0, size.width, size.height);
  pen.drawImage(image, 0, 0, size.width, size.height);
  return (await new Promise<Blob | null>((done) => canvas.toBlob(done, format, 0.9)))!;
}

function addressOf(blob: Blob): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(String(reader.result));
    reader.onerror = () => reject(reader.error);
    reader.readAsDataURL(blob);
  });
}
