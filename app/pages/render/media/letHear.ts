/**
 * Turns the sound of a playing element on or off. A browser stops what wants to be heard before anybody has touched its
 * page; then it goes on in silence.
 */
export function letHear(element: HTMLMediaElement, on: boolean): void {
  const wasPlaying = !element.paused;
  element.muted = !on;
  if (!wasPlaying || !element.paused) return;
  element.muted = true;
  element.play().catch(() => {}); // it was taken out meanwhile
}
