import type { NdiVideoCommand } from '../../../shared/media.ts';

/** Ends a sound where its command says so. Its element's time leaves out so many seconds of the file. */
export function endAtOutPoint(element: HTMLMediaElement, command: NdiVideoCommand, before: number, end: () => void) {
  const { trimStart = 0, playbackDuration = 0 } = command;
  if (playbackDuration <= 0) return;
  element.addEventListener('timeupdate', () => {
    if (element.currentTime + before >= trimStart + playbackDuration) end();
  });
}
