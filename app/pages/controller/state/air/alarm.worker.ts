// Timers of a hidden page are slowed down by the browser; those of a worker aren't.

/** No timer waits for longer than some weeks. Whoever is woken too early sets it again. */
const LONGEST_MS = 3_600_000;
let timer: ReturnType<typeof setTimeout> | undefined;

self.onmessage = ({ data: wait }: MessageEvent<number | null>) => {
  clearTimeout(timer);
  if (wait !== null) timer = setTimeout(() => self.postMessage(null), Math.min(LONGEST_MS, Math.max(0, wait)));
};
