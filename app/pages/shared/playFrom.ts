/** What a media element reads to play a file from a second on, and how much of the file its own time leaves out. */
export interface Start {
  src: string;
  before: number;
}

/** There is no searching in what the server makes while it plays: it begins where it is asked to. */
export async function playFrom(address: string, second: number): Promise<Start> {
  if (second > 0 && (await isMadeWhilePlaying(address))) return { src: `${address}&start=${second}`, before: second };
  return { src: `${address}#t=${second}`, before: 0 };
}

/** A browser has few connections: a source that hangs keeps none of them for long. */
const SOURCE_PATIENCE_MS = 10_000;

const isMadeWhilePlaying = (address: string): Promise<boolean> =>
  fetch(address, { method: 'HEAD', signal: AbortSignal.timeout(SOURCE_PATIENCE_MS) }).then(
    ({ headers }) => headers.get('Accept-Ranges') === 'none',
    () => false,
  );
