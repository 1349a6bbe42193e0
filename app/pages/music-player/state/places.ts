import type { NdiMusicCommand, NdiMusicTrack, SoundEnd } from '../../../shared/music.ts';
import type { NdiStatus } from '../../../shared/outputs.ts';
import { desktop } from '../../shared/desktop.ts';
import { attempt } from '../../shared/notices.ts';
import { steady } from '../../shared/steady.ts';
import type { Place } from '../model/tracks.ts';
import { listenToSpeakers, speakers, tellSpeakers } from './speakers.ts';

/** What a place tells of a track: how it is there, or how it ended. Neither: it knows nothing of it. */
export interface News {
  place: Place;
  track?: NdiMusicTrack | undefined;
  end?: SoundEnd | undefined;
}

let status: NdiStatus | undefined;
let heardAt = 0;

/** The outputs tell by themselves, at least once a second. */
export function listenToPlaces(hear: () => void): void {
  const keep = (told: NdiStatus) => {
    status = told;
    heardAt = steady();
    hear();
  };
  desktop?.onNdiStatus(keep);
  listenToSpeakers(hear);
  // without a controller window nobody tells
  setInterval(() => steady() - heardAt > 2000 && void ask().then(hear), 1000);
}

/** False when the desktop is just ending. */
export async function ask(): Promise<boolean> {
  const told = await desktop?.getNdiStatus().catch(() => undefined);
  status = told ?? status;
  return told !== undefined;
}

export function newsOf(place: Place, sourceId: string): News {
  const { music = [], musicEnds = {} } = (place === 'here' ? speakers() : status?.outputs[`render${place}`]) ?? {};
  return { place, track: music.find((track) => track.sourceId === sourceId), end: musicEnds[sourceId] };
}

/** Settles when all of them have heard it. */
export async function tell(command: Omit<NdiMusicCommand, 'routes'>, places: readonly Place[]): Promise<void> {
  tellSpeakers(command, places.includes('here'));
  const routes = places.filter((place) => place !== 'here').map((output) => `render${output}`);
  await attempt('The music on the outputs did not change', async () =>
    desktop?.controlNdiMusic({ ...command, routes }),
  );
}
