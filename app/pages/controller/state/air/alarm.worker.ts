// Timers of a hidden page are slowed down by the browser; those of a worker aren't.
let timer: ReturnType<typeof setTimeout> | undefined;

self.onmessage = ({ data: wait }: MessageEvent<number | null>) => {
  clearTimeout(timer);
  if (wait !== null) timer = setTimeout(() => self.postMessage(null), Math.max(0, wait));
};
