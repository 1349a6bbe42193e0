import { sleep } from '../shared/sleep.ts';

const HEADER_BYTES = 8;
const RETRY_MS = 1000;

interface Picture {
  jpeg: Uint8Array<ArrayBuffer>;
  /** Below zero behind the graphics, else in front of them. */
  priority: number;
}

/** Shows the web page that the operator has put on this output. Only pages of the desktop itself are given one. */
export async function showWebPage(graphics: HTMLElement, output: number): Promise<void> {
  const canvas = document.createElement('canvas');
  const painting = canvas.getContext('bitmaprenderer')!;
  for (;;) {
    const answer = await fetch(`/api/action-browser/stream/${output}`).catch(() => null);
    if (answer && !answer.ok) return;
    try {
      for await (const { jpeg, priority } of newestPictures(answer!.body!)) {
        if (jpeg.length === 0) {
          canvas.remove();
          continue;
        }
        const bitmap = await createImageBitmap(new Blob([jpeg]));
        if (canvas.width !== bitmap.width) canvas.width = bitmap.width;
        if (canvas.height !== bitmap.height) canvas.height = bitmap.height;
        painting.transferFromImageBitmap(bitmap);
        place(canvas, graphics, priority);
      }
    } catch {
      // the server went away, and comes back
    }
    canvas.remove();
    await sleep(RETRY_MS);
  }
}

function place(canvas: HTMLElement, graphics: HTMLElement, priority: number): void {
  if (priority < 0 && graphics.previousElementSibling !== canvas) graphics.before(canvas);
  if (priority >= 0 && graphics.nextElementSibling !== canvas) graphics.after(canvas);
}

/** Splits the stream; of pictures that arrive together only the last counts. */
async function* newestPictures(stream: ReadableStream<Uint8Array>): AsyncGenerator<Picture> {
  const reader = stream.getReader();
  let bytes = new Uint8Array();
  for (;;) {
    const { value } = await reader.read();
    if (!value) return;
    const joined = new Uint8Array(bytes.length + value.length);
    joined.set(bytes);
    joined.set(value, bytes.length);
    bytes = joined;
    let newest: Picture | null = null;
    while (bytes.length >= HEADER_BYTES) {
      const header = new DataView(bytes.buffer, bytes.byteOffset);
      const end = HEADER_BYTES + header.getUint32(0);
      if (bytes.length < end) break;
      newest = { jpeg: bytes.slice(HEADER_BYTES, end), priority: header.getInt32(4) };
      bytes = bytes.subarray(end);
    }
    if (newest) yield newest;
  }
}
