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
export async function readPhoto(file: File): Promise<Photo> {
  const image = new Image();
  image.src = URL.createObjectURL(file);
  try {
    await image.decode();
    const [fullWidth, fullHeight] = [image.naturalWidth || CANVAS.width, image.naturalHeight || CANVAS.height];
    const scale = Math.min(1, CANVAS.width / fullWidth, CANVAS.height / fullHeight);
    const [width, height] = [Math.max(1, Math.round(fullWidth * scale)), Math.max(1, Math.round(fullHeight * scale))];
    if (file.type === 'image/svg+xml' && file.size < MOST_VECTOR_BYTES) {
      return { source: await addressOf(file), width, height };
    }
    const canvas = Object.assign(document.createElement('canvas'), { width, height });
    const pen = canvas.getContext('2d')!;
    pen.imageSmoothingQuality = 'high';
    pen.drawImage(image, 0, 0, width, height);
    const light = await new Promise<Blob | null>((done) => canvas.toBlob(done, 'image/webp', 0.9));
    return { source: await addressOf(light!), width, height };
  } finally {
    URL.revokeObjectURL(image.src);
  }
}

function addressOf(blob: Blob): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(String(reader.result));
    reader.onerror = () => reject(reader.error);
    reader.readAsDataURL(blob);
  });
}
