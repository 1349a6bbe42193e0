import { connections } from '../../shared/media/connections.ts';
import { fileKey } from '../../shared/media/files.ts';
import { library } from '../../shared/media/library.ts';
import type { Track } from '../model/tracks.ts';
import { player } from './player.ts';

/**
 * The library keeps its entry of a file that gets another folder, also while this page is closed. A source that was
 * deleted and added anew has new ones of the same files.
 */
export function followFiles(): void {
  library.subscribe(() => {
    const { known } = library.get();
    const items = Object.values(known);
    const entries = new Map(items.map((item) => [item.id, item]));
    const sources = new Set(connections.get().list.map(({ id }) => id));
    const sameFile = ({ connectionId, path, mediaId }: Track) =>
      sources.has(connectionId) ? undefined : items.find((item) => item.path === path && item.mediaId === mediaId);
    const placed = (track: Track): Track => {
      const entry = known[fileKey(track)] ?? entries.get(track.entry ?? 0) ?? sameFile(track);
      if (!entry || (entry.id === track.entry && entry.path === track.path)) return track;
      const { problem: _, ...found } = track;
      const { id, connectionId, path } = entry;
      return { ...found, entry: id, connectionId, path };
    };
    const { tracks, now } = player.get();
    const followed = tracks.map(placed);
    if (followed.every((track, at) => track === tracks[at])) return;
    player.set({ tracks: followed, now: now && { ...now, track: placed(now.track) } });
  });
}
