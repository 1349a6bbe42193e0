/**
 * Moves an element round and round, from a time within the first round. It begins a whole round in the past: the
 * picture is the same, and a video export, which takes delay plus duration for the length of the intro, doesn't wait
 * for the round to end.
 */
export function endless(
  element: Element,
  frames: Keyframe[] | PropertyIndexedKeyframes,
  duration: number,
  at = 0,
): Animation {
  return element.animate(frames, { duration, delay: -(at + duration), iterations: Infinity });
}

/** Does something after some seconds, unless the element is emptied or the graphic goes before. No export waits for it. */
export function after(element: Element, seconds: number, work: () => void): Animation {
  const wait = endless(element, [], 1000);
  wait.effect!.updateTiming({ iterations: 1 + seconds });
  wait.onfinish = work;
  return wait;
}

/** What something is at evenly spaced moments of a round, from 0 to 1. */
export function moments<T>(steps: number, at: (time: number) => T): T[] {
  return Array.from({ length: steps + 1 }, (_, i) => at(i / steps));
}

/** Takes everything out of an element; what moved for ever would go on unseen. */
export function empty(element: Element) {
  for (const child of [...element.children]) discard(child);
  element.replaceChildren();
}

export function discard(element: Element) {
  for (const animation of element.getAnimations({ subtree: true })) animation.cancel();
  element.remove();
}
