import type { RenderBackground } from '../../shared/hubEvents.ts';

const CHROMA_GREEN = '#00b140';

/** Puts what the operator chose behind everything: nothing, a key colour, or a camera. */
export async function showBackground(layer: HTMLElement, output: 1 | 2, chosen: RenderBackground): Promise<void> {
  const isForThis = chosen.renderTarget === 'both' || chosen.renderTarget === String(output);
  const mode = isForThis ? chosen.mode : 'transparent';
  layer.style.background = mode === 'chroma-green' ? CHROMA_GREEN : '';
  const camera = mode === 'video-input' ? chosen.deviceId : undefined;
  const before = layer.querySelector('video');
  // Settings are read again whenever the server is back, and a camera that runs goes on.
  if (before && before.dataset.camera === camera && streamOf(before)?.active !== false) return;
  if (before) endCamera(before);
  if (camera) await showCamera(layer, camera);
}

/** What is seen of it, in the operator's words. */
export function shownBackground(): 'Camera' | 'Green' | '' {
  const layer = document.getElementById('background')!;
  if (layer.querySelector('video:not(.waiting)')) return 'Camera';
  return layer.style.background === '' ? '' : 'Green';
}

/** Nothing until the camera has opened. */
const streamOf = (video: HTMLVideoElement) => video.srcObject as MediaStream | null;

function endCamera(video: HTMLVideoElement): void {
  stop(streamOf(video));
  video.remove();
}

function stop(stream: MediaStream | null): void {
  for (const track of stream?.getTracks() ?? []) track.stop();
}

/** It takes its place at once: when that is gone by the time it opens, something else was chosen. */
async function showCamera(layer: HTMLElement, deviceId: string): Promise<void> {
  const video = document.createElement('video');
  video.className = 'waiting';
  video.dataset.camera = deviceId;
  video.muted = true;
  video.autoplay = true;
  layer.append(video);
  try {
    const stream = await navigator.mediaDevices.getUserMedia({
      video: { deviceId: { exact: deviceId }, width: { ideal: 1920 }, height: { ideal: 1080 } },
    });
    if (!video.isConnected) return stop(stream);
    video.srcObject = stream;
    video.className = '';
  } catch (error) {
    video.remove();
    throw error;
  }
}
