import { mkdirSync } from 'node:fs';
import type { Config } from '../../config/index.ts';
import { isDesktopRuntime } from '../../config/runtime.ts';
import { refusal } from '../../utils/errors.ts';
import { lettersIn } from '../../utils/looseValues.ts';
import { FairQueue } from '../../utils/turns/FairQueue.ts';
import { cancelled } from './cancelled.ts';
import type { ExportOptions } from './exportTypes.ts';
import { letOldFilmsGo } from './keptFilms.ts';
import { runExport } from './runExport.ts';

/** A desktop takes whoever calls it by its own name, from its own computer, for its operator. */
const STRANGERS_HOST = isDesktopRuntime() ? 'film.localhost' : 'localhost';

/** Ours take minutes. An uploaded graphic can need as long for one picture, and the films of all others wait meanwhile. */
const LONGEST_MS = 60 * 60_000;
const TOO_LONG = 'The film was not ready within an hour: its graphic takes too long for each picture';

/** More than a rundown has graphics. Each keeps a request open, and what it brought. */
const MOST_WAITING = 200;
/** In letters. */
const MOST_FIELDS = 1_000_000;

/** Turns graphics into films, one at a time; accounts take turns. */
export class RecorderService {
  private readonly queue = new FairQueue({
    atOnce: 1,
    ofOne: isDesktopRuntime() ? Infinity : MOST_WAITING,
    ofAll: Infinity,
  });
  private readonly folder: string;

  constructor(
    config: { paths: Pick<Config['paths'], 'exports'> },
    /** Where this server answers on this computer. */
    private readonly port: () => number,
  ) {
    this.folder = config.paths.exports;
    mkdirSync(this.folder, { recursive: true });
  }

  get underWay(): number {
    return this.queue.all;
  }

  /**
   * Gives the path of the film, or fails with the reason why there is none. One that is cancelled while it waits for
   * others fails at once, any other one when nothing of it is left.
   */
  record({ signal, onProgress, ...film }: ExportOptions): Promise<string> {
    if (!isDesktopRuntime() && lettersIn(film.fields) > MOST_FIELDS)
      throw refusal('The fields of this graphic are too large for a film', 413);
    return new Promise((resolve, reject) => {
      const leave = () => reject(cancelled());
      if (signal?.aborted) return leave();
      signal?.addEventListener('abort', leave, { once: true });
      const isHosted = !isDesktopRuntime();
      const begin = async () => {
        if (isHosted) await letOldFilmsGo(this.folder);
        signal?.removeEventListener('abort', leave);
        if (signal?.aborted) return;
        const strangersHost = film.isOperators ? undefined : STRANGERS_HOST;
        const order = { ...film, port: this.port(), exportsFolder: this.folder, strangersHost };
        const make = (signal?: AbortSignal) => runExport(order, { signal, onProgress });
        resolve(await (isHosted ? withinAnHour(make, signal) : make(signal)));
      };
      this.queue.run(String(film.account), begin).catch(reject);
    });
  }
}

async function withinAnHour(make: (signal: AbortSignal) => Promise<string>, signal?: AbortSignal): Promise<string> {
  const end = new AbortController();
  const cancel = () => end.abort();
  signal?.addEventListener('abort', cancel, { once: true });
  let isLate = false;
  const timer = setTimeout(() => {
    isLate = true;
    end.abort();
  }, LONGEST_MS);
  try {
    return await make(end.signal);
  } catch (error) {
    throw isLate ? new Error(TOO_LONG, { cause: error }) : error;
  } finally {
    clearTimeout(timer);
    signal?.removeEventListener('abort', cancel);
  }
}
