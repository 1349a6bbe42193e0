import type { MediaType } from '../../shared/media.ts';
import { slowly } from './slowly.ts';

export interface MediaFile {
  connectionId: number;
  path: string;
  type: MediaType;
}

interface Options {
  /** Of each frame, in pixels. */
  width: number;
  /** So many pictures from all over the clip, side by side. */
  frames?: number;
  isWanted?: () => boolean;
}

const PATIENCE_MS = 10_000;
/** The first pictures of many a clip are black. */
const FROM_START_SECONDS = 1;

export const streamOf = ({ connectionId, path }: Pick<MediaFile, 'connectionId' | 'path'>) =>
  `/api/tricaster-connections/${connectionId}/stream?${new URLSearchParams({ path })}`;

/**
 * A small picture of a video or still, as an address; empty when this browser can't read the file, and null when nobody
 * waited for it any more.
 */
export function clipPicture(file: MediaFile, { width, frames = 1, isWanted }: Options): Promise<string | null> {
  if (file.type === 'audio') return Promise.resolve('');
  return slowly(async () => {
    if (isWanted?.() === false) return null;
    const source = file.type === 'image' ? new Image() : document.createElement('video');
    const failed = new Promise<never>((_, fail) => {
      source.addEventListener('error', fail);
      setTimeout(fail, PATIENCE_MS);
    });
    const made = source instanceof Image ? ofStill(source, file, width) : ofVideo(source, file, width, frames);
    return Promise.race([made, failed])
      .catch(() => '')
      .finally(() => letGo(source));
  });
}

async function ofStill(image: HTMLImageElement, file: MediaFile, width: number): Promise<string> {
  image.src = streamOf(file);
  await image.decode();
  const film = blankFilm(width, image.naturalWidth / image.naturalHeight, 1);
  film.getContext('2d')!.drawImage(image, 0, 0, film.width, film.height);
  return addressOf(film);
}

async function ofVideo(video: HTMLVideoElement, file: MediaFile, width: number, frames: number): Promise<string> {
  const heard = (event: string) => new Promise((resolve) => video.addEventListener(event, resolve, { once: true }));
  video.muted = true;
  video.preload = 'auto';
  video.src = streamOf(file);
  await heard('loadedmetadata');
  const film = blankFilm(width, video.videoWidth / video.videoHeight, frames);
  for (let place = 0; place < frames; place++) {
    const middle = (video.duration * (place + 0.5)) / frames;
    video.currentTime = frames > 1 ? middle : Math.min(FROM_START_SECONDS, middle);
    await heard('seeked');
    film.getContext('2d')!.drawImage(video, place * width, 0, width, film.height);
  }
  return addressOf(film);
}

function blankFilm(width: number, shape: number, frames: number): HTMLCanvasElement {
  const film = document.createElement('canvas');
  film.width = width * frames;
  film.height = Math.round(width / shape);
  return film;
}

async function addressOf(film: HTMLCanvasElement): Promise<string> {
  const picture = await new Promise<Blob | null>((done) => film.toBlob(done, 'image/webp', 0.8));
  return picture ? URL.createObjectURL(picture) : '';
}

/** Its connection is free at once. */
function letGo(source: HTMLImageElement | HTMLVideoElement): void {
  source.removeAttribute('src');
  if (source instanceof HTMLVideoElement) source.load();
}
