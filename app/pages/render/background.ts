import type { RenderBackground } from '../../shared/hubEvents.ts';

const CHROMA_GREEN = '#00b140';

/** Puts what the operator chose behind everything: nothing, a key colour, or a camera. */
export async function showBackground(layer: HTMLElement, output: 1 | 2, chosen: RenderBackground): Promise<void> {
  const isForThis = chosen.renderTarget === 'both' || chosen.renderTarget === String(output);
  const mode = isForThis ? chosen.mode : 'transparent';
  endCamera(layer);
  layer.style.background = mode === 'chroma-green' ? CHROMA_GREEN : '';
  if (mode === 'video-input') await showCamera(layer, chosen.deviceId);
}

function endCamera(layer: HTMLElement): void {
  for (const video of layer.querySelectorAll('video')) {
    for (const track of (video.srcObject as MediaStream).getTracks()) track.stop();
    video.remove();
  }
}

async function showCamera(layer: HTMLElement, deviceId: string): Promise<void> {
  const stream = await navigator.mediaDevices.getUserMedia({
    video: { deviceId: { exact: deviceId }, width: { ideal: 1920 }, height: { ideal: 1080 } },
  });
  endCamera(layer);
  const video = document.createElement('video');
  video.muted = true;
  video.autoplay = true;
  video.srcObject = stream;
  layer.append(video);
}
