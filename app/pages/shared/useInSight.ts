import { type RefObject, useEffect, useRef } from 'react';

/** Runs whenever the element comes into sight, and anew when it is about something else. */
export function useInSight(
  element: RefObject<HTMLElement | null>,
  about: string,
  run: (isStillThere: () => boolean) => unknown,
): void {
  const latest = useRef(run);
  latest.current = run;
  useEffect(() => {
    let isThere = false;
    const watch = new IntersectionObserver((entries) => {
      isThere = entries.at(-1)!.isIntersecting;
      if (isThere) latest.current(() => isThere);
    });
    watch.observe(element.current!);
    return () => {
      isThere = false;
      watch.disconnect();
    };
  }, [element, about]);
}
