/** Bytes before the first picture in the frame file: a name to find it by, then one byte for each slot in use. */
export const HEADER_BYTES = 4096;
/**
 * Where the slot flags begin, right behind the 32 hex digits that open() writes at offset 0. With
 * three slots they take bytes 32 to 34, far below the first picture, and truncate on a new file
 * leaves them 0, which means free.
 */
export const TOKEN_BYTES = 32;
/**
 * More slots let the reader fall further behind before freeSlot has to wait, but each adds a whole
 * picture to the file: 3686400 bytes at 1280 by 720, where slot 2 starts at 7376896.
 */
export const SLOTS = 3;
/** So long the graphics wait for a new picture of the film under them. */
const FILM_MS = 30;

/** Draws and writes beside the painter page, so that 8 MB never stop the page's animations. */
export function pictureWriter(width: number, height: number, strip: number): string {
  // A film's first picture is awaited in full; later ones get FILM_MS. If a copy takes 45 ms, the
  // graphics go on after 30 over the last film picture; at 45 copy() swaps the buffers and posts
  // 'late', so the page paints again. Copies fill spare, never the buffer being drawn, and just
  // one runs at a time: a picture that comes meanwhile is closed. draw() holds on to one film
  // buffer so that all strips show the same picture. fade() multiplies the film's alpha by its
  // opacity and must restore 'source-over', or the graphics would be cut to the film's shape.
  return `
const picture = new Uint8Array(${width * height * 4});
let filmed = null;
let spare = null;
let copying = null;
let isLate = false;
let hadFilm = false;
const used = new Uint8Array(${SLOTS});
const file = open();
let surface, ink;
let next = null;
let writing = false;

async function open() {
  const folder = await navigator.storage.getDirectory();
  const token = crypto.randomUUID().replaceAll('-', '');
  const file = await (await folder.getFileHandle(token, { create: true })).createSyncAccessHandle();
  file.truncate(${HEADER_BYTES} + ${SLOTS} * picture.length);
  file.write(new TextEncoder().encode(token), { at: 0 });
  painted(JSON.stringify({ token }));
  return file;
}

async function freeSlot(file) {
  for (;;) {
    file.read(used, { at: ${TOKEN_BYTES} });
    const slot = used.indexOf(0);
    if (slot >= 0) return slot;
    await new Promise((resolve) => setTimeout(resolve, 4));
  }
}

/**
 * Takes over a picture of the film. Other threads do that, and a busy computer lets them wait: graphics go on meanwhile,
 * over the film's last picture.
 */
async function takeFilm(under) {
  if (!hadFilm) await copying; // it belongs to an older film
  if (copying) under.close();
  else copying = copy(under);
  if (!hadFilm) return copying;
  const isThere = await Promise.race([copying.then(() => true), new Promise((resolve) => setTimeout(resolve, ${FILM_MS}))]);
  isLate ||= !isThere;
}

async function copy(under) {
  spare ??= new ImageData(${width}, ${height});
  await under.copyTo(spare.data, { format: 'RGBA' });
  under.close();
  [filmed, spare] = [spare, filmed];
  copying = null;
  if (isLate) postMessage('late');
  isLate = false;
}

async function draw({ image, hasFilm, isNew, under, opacity }) {
  if (isNew) hadFilm = false;
  if (under) await takeFilm(under);
  hadFilm = hasFilm && (hadFilm || under !== null);
  if (hasFilm) filmed ??= new ImageData(${width}, ${height});
  const film = filmed; // a newer one may come meanwhile
  for (let top = 0; top < ${height}; top += ${strip}) {
    const rows = Math.min(${strip}, ${height} - top);
    if (hasFilm) ink.putImageData(film, 0, -top);
    else ink.clearRect(0, 0, ${width}, ${strip});
    if (hasFilm && opacity < 1) fade(opacity);
    ink.drawElementImage(image, 0, -top);
    const frame = new VideoFrame(surface, { timestamp: 0 });
    const target = picture.subarray(top * ${width * 4}, (top + rows) * ${width * 4});
    // Named, its own order of colours would be converted too, in another thread that a busy computer lets wait.
    const format = frame.format === 'BGRA' ? undefined : 'BGRA';
    await frame.copyTo(target, { format, rect: { x: 0, y: 0, width: ${width}, height: rows } });
    frame.close();
  }
  image.close();
}

function fade(opacity) {
  ink.globalCompositeOperation = 'destination-in';
  ink.fillStyle = 'rgb(0 0 0 / ' + opacity + ')';
  ink.fillRect(0, 0, ${width}, ${strip});
  ink.globalCompositeOperation = 'source-over';
}

async function write() {
  writing = true;
  while (next) {
    const slot = await freeSlot(await file);
    const due = next;
    next = null;
    postMessage('taken');
    await draw(due);
    (await file).write(picture, { at: ${HEADER_BYTES} + slot * picture.length });
    (await file).write(Uint8Array.of(1), { at: ${TOKEN_BYTES} + slot });
    painted(JSON.stringify({ slot, wanted: due.wanted }));
  }
  writing = false;
}

onmessage = ({ data }) => {
  if (data.surface) {
    surface = data.surface;
    ink = surface.getContext('2d', { willReadFrequently: true });
    return;
  }
  next = data;
  if (!writing) write().catch(({ message }) => painted(JSON.stringify({ failure: message })));
};`;
}
