/** The painter around this page, if there is one. It refuses films of another size than the picture. */
interface Painter {
  paintUnder?(film: HTMLVideoElement | null): boolean;
}

let under: HTMLVideoElement | null = null;

/**
 * Has the painter draw a film under everything that this page shows; null ends that. Shown by the page itself, it would
 * cost the processor several times as much.
 */
export function paintUnder(film: HTMLVideoElement | null): void {
  if (film === under) return;
  const isUnder = painter()?.paintUnder?.(film) === true;
  under?.classList.remove('under');
  under = isUnder ? film : null;
  under?.classList.add('under');
  under?.addEventListener('resize', () => film === under && paintUnder(null), { once: true });
}

function painter(): Painter | undefined {
  const { top } = window;
  try {
    return top === window || !top!.document ? undefined : (top as Painter);
  } catch {
    return undefined; // a page of somebody else shows this one
  }
}
