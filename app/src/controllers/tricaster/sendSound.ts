import type { Response } from 'express';
import { buildDecodedSoundArgs, streamNdiAudio } from '../../ndi/playback/NdiAudioTranscode.ts';
import { sharedRun } from '../../services/media/SharedRun.ts';
import type { MediaFile } from '../../services/media/sources/MediaSource.ts';

/** The sound of a media file alone, for other desktops. */
export async function sendSound(response: Response, { input }: MediaFile, label: string, start = 0): Promise<void> {
  response.set({
    'Content-Type': 'audio/x-matroska',
    'Cache-Control': 'private, no-store',
    'X-Torva-NDI-Audio-Only': 'matroska-remux',
  });
  await streamNdiAudio(response, input, label, { start });
}

/** The same as the engine mixes it: decoded once for both outputs when they begin together. */
export function sendDecodedSound(response: Response, file: MediaFile, start: number): void {
  response.set({ 'Content-Type': 'application/octet-stream', 'Cache-Control': 'private, no-store' });
  // only the file itself can be searched for a later second
  const args = buildDecodedSoundArgs(start > 0 ? file.input : (file.soundInput ?? file.input), start);
  sharedRun(file, args, { name: 'NDI audio decoder', mode: 'pcm-shared', yields: false }).run.join(response);
}
