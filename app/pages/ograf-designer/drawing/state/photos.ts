import { CANVAS } from '../../../../shared/designer/document.ts';
import { board } from './board.ts';
import { draw } from './edits.ts';

const MOST_VECTOR_BYTES = 1_000_000;
const ACCEPTED = /^image\//;

interface Photo {
  source: string;
  width: number;
  height: number;
}

/** Lays pictures on the canvas, around a point or in the middle. */
export async function addPhotos(files: readonly File[], at?: { x: number; y: number }): Promise<void> {
  for (const file of files.filter(({ type }) => ACCEPTED.test(type))) {
    try {
      const { source, width, height } = await readPhoto(file);
      const middle = at ?? { x: CANVAS.width / 2, y: CANVAS.height / 2 };
      const fits = width === CANVAS.width || height === CANVAS.height;
      const [x, y] = fits
        ? [(CANVAS.width - width) / 2, (CANVAS.height - height) / 2]
        : [middle.x - width / 2, middle.y - height / 2];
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

/** As large as the canvas at most, and light: a save carries it in text. Small drawings stay sharp at any size. */
export const readPhoto = (file: File): Promise<Photo> =>
  opened(file, async (image) => {
    const size = fitted(image, CANVAS);
    const isDrawing = file.type === 'image/svg+xml' && file.size < MOST_VECTOR_BYTES;
    return { ...size, source: isDrawing ? await addressOf(file) : await painted(image, size, 'image/webp') };
  });

const EXAMPLE_SIZE = { width: 1280, height: 1280 };

/** To be looked at by others, who may know neither transparency nor newer formats. */
export const readExample = (file: File): Promise<string> =>
  opened(file, (image) => painted(image, fitted(image, EXAMPLE_SIZE), 'image/jpeg', '#808080'));

async function opened<Read>(file: File, read: (image: HTMLImageElement) => Promise<Read>): Promise<Read> {
  const image = new Image();
  image.src = URL.createObjectURL(file);
  try {
    await image.decode();
    return await read(image);
  } finally {
    URL.revokeObjectURL(image.src);
  }
}

type Size = Pick<Photo, 'width' | 'height'>;

function fitted({ naturalWidth, naturalHeight }: HTMLImageElement, most: Size): Size {
  const [width, height] = [naturalWidth || CANVAS.width, naturalHeight || CANVAS.height];
  const scale = Math.min(1, most.width / width, most.height / height);
  return { width: Math.max(1, Math.round(width * scale)), height: Math.max(1, Math.round(height * scale)) };
}

async function painted(image: HTMLImageElement, size: Size, format: string, ground = 'transparent'): Promise<string> {
  const canvas = Object.assign(document.createElement('canvas'), size);
  const pen = canvas.getContext('2d')!;
  pen.imageSmoothingQuality = 'high';
  pen.fillStyle = ground;
  pen.fillRect(0, 0, size.width, size.height);
  pen.drawImage(image, 0, 0, size.width, size.height);
  const light = await new Promise<Blob | null>((done) => canvas.toBlob(done, format, 0.9));
  return addressOf(light!);
}

function addressOf(blob: Blob): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(String(reader.result));
    reader.onerror = () => reject(reader.error);
    reader.readAsDataURL(blob);
  });
}
