const RETRY_MS = 1000;
/** Length and place of a picture, which follows. */
const HEADER_BYTES = 8;
/** Only pages of the desktop itself are given any. */
const REFUSED = 1008;
const NO_PICTURE = new ArrayBuffer(HEADER_BYTES);

/** Shows the web page that the operator has put on this output. */
export function showWebPage(graphics: HTMLElement, output: number): void {
  const canvas = document.createElement('canvas');
  const painting = canvas.getContext('bitmaprenderer')!;
  let newest: ArrayBuffer | null = null;
  let isBusy = false;

  async function paint(packet: ArrayBuffer): Promise<void> {
    if (packet.byteLength === HEADER_BYTES) return canvas.remove();
    const bitmap = await createImageBitmap(new Blob([new Uint8Array(packet, HEADER_BYTES)]));
    if (canvas.width !== bitmap.width) canvas.width = bitmap.width;
    if (canvas.height !== bitmap.height) canvas.height = bitmap.height;
    painting.transferFromImageBitmap(bitmap);
    // below zero behind the graphics, else in front of them
    place(canvas, graphics, new DataView(packet).getInt32(4));
  }

  /** Of pictures that come while one is painted only the last counts. */
  async function show(packet: ArrayBuffer): Promise<void> {
    newest = packet;
    if (isBusy) return;
    isBusy = true;
    while (newest) {
      const next: ArrayBuffer = newest;
      newest = null;
      await paint(next).catch(() => canvas.remove());
    }
    isBusy = false;
  }

  function connect(): void {
    const channel = new WebSocket(`${location.origin.replace('http', 'ws')}/api/action-browser/stream/${output}`);
    channel.binaryType = 'arraybuffer';
    channel.onmessage = ({ data }) => void show(data);
    channel.onclose = ({ code }) => {
      void show(NO_PICTURE);
      if (code !== REFUSED) setTimeout(connect, RETRY_MS);
    };
  }
  connect();
}

function place(canvas: HTMLElement, graphics: HTMLElement, priority: number): void {
  if (priority < 0 && graphics.previousElementSibling !== canvas) graphics.before(canvas);
  if (priority >= 0 && graphics.nextElementSibling !== canvas) graphics.after(canvas);
}
