import { ServiceError } from '../../utils/errors.ts';
import { LatestMap } from '../../utils/kept/LatestMap.ts';
import { SerialQueue } from '../../utils/turns/SerialQueue.ts';
import { within } from '../../utils/turns/within.ts';
import { type Contents, readContents, type Version } from './readContents.ts';

const MOST_AT_ONCE = 2;
const TIMEOUT_MS = 8000;
/** A source that takes longer to show what a file holds keeps no take waiting. */
const TAKE_MS = 2000;
/** So long nobody looks again into what told nothing: a clip is read in many pieces. */
const REST_MS = 10_000;
const WARNING_MS = 30_000;
const REMEMBERED = 20_000;

interface Look {
  contents: Promise<Contents | null>;
  begunAt: number;
  gone: Promise<unknown>;
}

const known = new LatestMap<string, Contents>(REMEMBERED);
const looks = new Map<string, Look>();
const listings = new SerialQueue();
let counted = 0;
const nothing = () => null;
let warnedAt = Number.NEGATIVE_INFINITY;

const keyOf = ({ path, size, changedAt }: Version) => [path, size, changedAt.getTime()].join('\0');

/** What a file holds; null when nobody can tell. Each version is looked into once. */
export async function contentsOf(file: Version): Promise<Contents | null> {
  return known.get(keyOf(file)) ?? lookInto(file).contents;
}

/** The same for many who ask for many files: refuses while too many are looked into. */
export async function contentsUnlessBusy(file: Version): Promise<Contents | null> {
  const key = keyOf(file);
  if (known.has(key) || looks.has(key)) return contentsOf(file);
  if (counted >= MOST_AT_ONCE) throw busy();
  counted += 1;
  const { contents, gone } = lookInto(file);
  void gone.then(() => {
    counted -= 1;
  });
  return contents;
}

/** The same for a listing, which takes one file after the other and goes without while others ask. */
export const contentsForListing = (file: Version): Promise<Contents | null> =>
  listings.run('', () =>
    contentsUnlessBusy(file).catch((error) => {
      if (error.code === 'MEDIA_DURATION_BUSY') return null;
      throw error;
    }),
  );

/** The same for an operator who is on air: he waits for no other look, and not for long, the opening of the file included. */
export const contentsForTake = (opening: Version | Promise<Version>): Promise<Contents | null> =>
  within(TAKE_MS, contentsSoon(opening), nothing);

async function contentsSoon(opening: Version | Promise<Version>): Promise<Contents | null> {
  const file = await opening;
  const found = known.get(keyOf(file));
  if (found) return found;
  const { contents, begunAt } = lookInto(file, { yields: false });
  return within(begunAt + TAKE_MS - performance.now(), contents, nothing);
}

/** One that hangs is waited for until it is gone, but by nobody who asked. */
function lookInto(file: Version, { yields = true } = {}): Look {
  const key = keyOf(file);
  const running = looks.get(key);
  if (running) return running;
  const gone = readContents(file, { yields, deadlineMs: TIMEOUT_MS }).catch(() => null);
  const contents = within(TIMEOUT_MS, gone, nothing).then((found) => {
    if (found) known.set(key, found);
    setTimeout(() => looks.delete(key), found ? 0 : REST_MS).unref();
    return found;
  });
  const look = { contents, begunAt: performance.now(), gone };
  looks.set(key, look);
  return look;
}

function busy(): ServiceError {
  if (performance.now() - warnedAt > WARNING_MS) {
    warnedAt = performance.now();
    console.warn('[MediaDurationProbe] Duration probes are busy; retry after running FFmpeg processes exit.');
  }
  return new ServiceError('Media duration analysis is busy', { code: 'MEDIA_DURATION_BUSY', statusCode: 503 });
}
