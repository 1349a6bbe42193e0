import type { Response } from 'express';
import { streamNdiAudio } from '../../ndi/playback/NdiAudioTranscode.ts';
import type { MediaFile } from '../../services/media/sources/MediaSource.ts';

/** The sound of a media file alone, for the engine of an output. */
export async function sendSound(response: Response, { input }: MediaFile, label: string, start = 0): Promise<void> {
  response.set({
    'Content-Type': 'audio/x-matroska',
    'Cache-Control': 'private, no-store',
    'X-Torva-NDI-Audio-Only': 'matroska-remux',
  });
  await streamNdiAudio(response, input, label, { start });
}
