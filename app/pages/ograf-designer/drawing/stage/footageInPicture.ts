/*
 * Brings the video elements in the picture to the frame that belongs to the timeline's time. Each
 * film is opened once per address and then sought; after a load error its element turns to stills,
 * shown as its poster. Stills arrive later, so a running number decides which one may still be
 * shown.
 */
import type { Picture } from '../../../../graphics/designer/Picture.ts';
import type { DesignerDocument, ReferenceVideo } from '../../../../shared/designer/document.ts';
import { clipPicture, streamOf } from '../../../shared/clipPicture.ts';

const STILL_WIDTH = 1280;

/** Shows the films that one draws over as they are at this time; of those that a browser can't read, stills. */
export function showFootage(picture: Picture, { layers }: DesignerDocument, time: number): void {
  for (const { id, referenceVideo } of layers) {
    const screen = picture.elementOf(id);
    if (!referenceVideo || !(screen instanceof HTMLVideoElement)) continue;
    const { start, trimStart, trimEnd, sourceDuration } = referenceVideo;
    // Milliseconds within the film itself: one that starts at 1000 with 500 trimmed off stands at
    // 2500 when the timeline is at 3000.
    const at = time - start + trimStart;
    screen.style.visibility = at >= trimStart && at <= sourceDuration - trimEnd ? 'visible' : 'hidden';
    open(screen, referenceVideo);
    // An empty mark means that the film plays in the browser. It is sought only when more than 20
    // ms off, which spares needless seeks.
    if (screen.dataset.still) showStill(screen, referenceVideo, at);
    else if (Math.abs(screen.currentTime - at / 1000) > 0.02) screen.currentTime = Math.max(0, at / 1000);
  }
}

const fileOf = ({ connectionId, path }: ReferenceVideo) => ({ connectionId: Number(connectionId), path });

function open(screen: HTMLVideoElement, film: ReferenceVideo): void {
  const address = streamOf(fileOf(film));
  // The address stays noted after an error too, so a film that failed isn't loaded again at each
  // change of time.
  if (screen.dataset.film === address) return;
  Object.assign(screen, { muted: true, preload: 'auto', src: address });
  Object.assign(screen.dataset, { film: address, still: '' });
  screen.onerror = () => {
    screen.dataset.still = 'wanted';
    screen.removeAttribute('src');
    screen.load();
    showStill(screen, film, screen.currentTime * 1000);
  };
}

let latest = 0;

/** Only the last one that was asked for. */
async function showStill(screen: HTMLVideoElement, film: ReferenceVideo, at: number): Promise<void> {
  const turn = ++latest;
  const isWanted = () => turn === latest;
  const options = { width: STILL_WIDTH, time: Math.max(0, at / 1000), isWanted };
  const still = await clipPicture({ ...fileOf(film), type: 'video' }, options);
  if (!still) return;
  if (isWanted()) {
    // An object URL holds its data until it is revoked, so the still being replaced is let go, as
    // is one that comes too late.
    if (screen.poster) URL.revokeObjectURL(screen.poster);
    screen.poster = still;
  } else URL.revokeObjectURL(still);
}
