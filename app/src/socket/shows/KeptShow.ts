import { readFileSync, statSync } from 'node:fs';
import { rm, utimes } from 'node:fs/promises';
import { setInterval } from 'node:timers/promises';
import { deserialize, serialize } from 'node:v8';
import { messageOf } from '../../utils/errors.ts';
import { isNotThere, replaceFile } from '../../utils/files/onDisk.ts';
import { rememberedShow } from './readings.ts';
import type { Shows } from './Shows.ts';

interface Hub {
  readonly shows: Shows;
  operatorRoom(): string | undefined;
}

const LOOK_MS = 1000;
/** What a desktop had on air longer before this one was started is an old story. */
const BRIEF_MS = 30_000;

/** The operator's show on the disk: a desktop that crashed goes on with it, also when no controller remembers it. */
export class KeptShow {
  private readonly ending = new AbortController();
  private keeping?: Promise<void>;

  constructor(
    private readonly hub: Hub,
    private readonly path: string,
  ) {}

  begin(): void {
    try {
      this.takeUp();
    } catch (error) {
      if (!isNotThere(error)) console.warn(`[Shows] The show before can’t be read: ${messageOf(error)}`);
    }
    this.keeping = this.keep().catch(() => {}); // it was ended
  }

  /** Whoever closes a desktop ends its show. */
  async end(): Promise<void> {
    this.ending.abort();
    await this.keeping;
    await rm(this.path, { force: true });
  }

  private takeUp(): void {
    const { mtimeMs } = statSync(this.path);
    const { room, at, show } = deserialize(readFileSync(this.path));
    // A build comes first where this desktop is started from its sources, in the same process.
    if (performance.timeOrigin - mtimeMs > BRIEF_MS || room !== this.hub.operatorRoom()) return;
    const heard = rememberedShow({ ...show, now: show.now + Date.now() - at }, true);
    if (!heard) return;
    this.hub.shows.join(room, heard);
    console.log('[Shows] This desktop goes on with what it had on air');
  }

  private async keep(): Promise<void> {
    let kept: string | undefined;
    let trouble = '';
    for await (const _ of setInterval(LOOK_MS, null, { ref: false, signal: this.ending.signal })) {
      try {
        kept = await this.write(kept);
        trouble = '';
      } catch (error) {
        kept = undefined;
        if (messageOf(error) !== trouble) console.warn(`[Shows] The show can’t be kept: ${messageOf(error)}`);
        trouble = messageOf(error);
      }
    }
  }

  /** Gives a name to what the file has from now on, an empty one when it is gone. Its time tells when this desktop was last there. */
  private async write(kept: string | undefined): Promise<string> {
    const room = this.hub.operatorRoom();
    const show = room && this.hub.shows.tellOf(room);
    const isOn = show && (show.order.length > 0 || Object.keys(show.runs).length > 0);
    const name = isOn ? `${room} ${show.changes}` : '';
    if (name && name === kept) await utimes(this.path, new Date(), new Date());
    // Pictures go along: as text they would hold up the outputs.
    else if (name) await replaceFile(this.path, serialize({ room, at: Date.now(), show }), { secret: true });
    else if (name !== kept) await rm(this.path, { force: true });
    return name;
  }
}
