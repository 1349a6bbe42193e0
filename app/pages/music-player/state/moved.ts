import { fileKey } from '../../shared/media/files.ts';
import { library } from '../../shared/media/library.ts';
import type { Track } from '../model/tracks.ts';
import { player } from './player.ts';

/** The library keeps its entry of a file that gets another folder, also while this page is closed. */
export function followFiles(): void {
  library.subscribe(() => {
    const { known } = library.get();
    const entries = new Map(Object.values(known).map((item) => [item.id, item]));
    const placed = (track: Track): Track => {
      const entry = known[fileKey(track)] ?? entries.get(track.entry ?? 0);
      if (!entry || (entry.id === track.entry && entry.path === track.path)) return track;
      return { ...track, entry: entry.id, path: entry.path };
    };
    const { tracks, now } = player.get();
    const followed = tracks.map(placed);
    if (followed.every((track, at) => track === tracks[at])) return;
    player.set({ tracks: followed, now: now && { ...now, track: placed(now.track) } });
  });
}
