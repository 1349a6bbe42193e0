import type { MediaType } from '../../shared/media.ts';
import { slowly } from './slowly.ts';

export interface MediaFile {
  connectionId: number;
  path: string;
  type: MediaType;
  size?: number;
}

interface Options {
  /** In pixels. */
  width?: number;
  /** Seconds into the clip; without it the server takes one from near its beginning. */
  time?: number | undefined;
  isWanted?: () => boolean;
}

const PICTURE_PATIENCE_MS = 30_000;

export const streamOf = ({ connectionId, path }: Pick<MediaFile, 'connectionId' | 'path'>) =>
  `/api/tricaster-connections/${connectionId}/stream?${new URLSearchParams({ path })}`;

/**
 * A picture from a video or still, or the waveform of a sound, as an address. Empty when there is none, and null when
 * nobody waited for it any more.
 */
export function clipPicture(file: MediaFile, { width = 240, time, isWanted }: Options): Promise<string | null> {
  const { connectionId, path, type } = file;
  const query = new URLSearchParams({ path });
  if (type === 'audio') {
    query.set('width', '600');
    query.set('height', '64');
  } else {
    query.set('res', String(width));
    if (time !== undefined) query.set('time', time.toFixed(2));
  }
  const address = `/api/tricaster-connections/${connectionId}/${type === 'audio' ? 'waveform' : 'icon'}?${query}`;
  return slowly(async () => {
    if (isWanted?.() === false) return null;
    const answer = await fetch(address, { signal: AbortSignal.timeout(PICTURE_PATIENCE_MS) });
    return answer.ok ? URL.createObjectURL(await answer.blob()) : '';
  }, connectionId).catch(() => '');
}
