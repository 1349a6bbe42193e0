/*
 * Keeps versioned records by name and computes others at the moment they are read. Names have the
 * form "id:field", and a question mark at the end sends `read` to `worked` instead of the store.
 * Both `change` and `write` end in `store`, which copies the value, lists new assets and emits the
 * event that subscribers wait for. Renders leave their bytes in `rendered`, where the server picks
 * them up by the name in the answer.
 */
import { execFile } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { EventEmitter } from 'node:events';
import { extname, parse } from 'node:path';
import { promisify } from 'node:util';
import { drawPoster, drawWaveform } from './recordLibraryPreviews.ts';

type Value = Record<string, unknown>;

export interface StoredRecord {
  /**
   * Starts with a counter, such as "3-" and a random part. Writers have to quote the whole of it.
   */
  version: string;
  value: Value;
}

interface NewAsset {
  title?: string;
  /** The part of the file that it plays, in seconds. */
  start?: number;
  end?: number;
  tags?: string[];
  /** Seconds of the whole file; looked up when missing. */
  duration?: number;
  /** Where its file lies; several assets can share one. */
  path: string;
  fileId?: string;
}

const USER = 'editor-7';
/**
 * Stands for a record that nobody has stored yet, so the first write to a name must be based on
 * "0-new".
 */
const EMPTY: StoredRecord = { version: '0-new', value: {} };

/** What a record library stores, and what it works out when somebody asks. */
export class LibraryRecords {
  /** Where the files lie that assets play, by their ids. */
  readonly files = new Map<string, string>();
  /** Pictures and peaks that were made for somebody. */
  readonly rendered = new Map<string, Buffer>();
  /** Tells the name of each record that changes. */
  readonly events = new EventEmitter<{ change: [string] }>();
  /** The library tells this total instead of its own. */
  claimedTotal?: number;
  private readonly stored = new Map<string, StoredRecord>();
  /**
   * Kept in the order in which assets first appeared, which is also the order of search hits.
   */
  private readonly assets: { id: string; type: string }[] = [];
  private count = 0;
  /** By file and second: many assets of a test play the same one. */
  private readonly posters = new Map<string, ReturnType<typeof drawPoster>>();

  /** The id of the new asset. */
  addAsset({ path, title = parse(path).name, fileId, duration, ...part }: NewAsset): string {
    this.count += 1;
    const id = `asset~${this.count}`;
    // The first asset gets "0001", twelve random hex digits and the extension of its path. Passing
    // `fileId` instead lets several assets share one file.
    const file =
      fileId ?? `${this.count.toString(16).padStart(4, '0')}${randomBytes(6).toString('hex')}${extname(path)}`;
    // Comes before the records, because each change is announced at once and a listener may look
    // up the file.
    this.files.set(file, path);
    this.change(`${id}:general.title`, { value: title });
    this.change(`${id}:general.tags`, { value: part.tags ?? [] });
    this.change(`${id}:media.source`, { input: { type: 'file', file }, start: part.start, end: part.end });
    // Without this record, `duration` measures the file itself.
    if (duration) this.change(`${id}:measured`, { value: duration });
    return id;
  }

  /**
   * Gives the stored object, not a copy, so callers must not change it.
   */
  valueOf(name: string): Value {
    return (this.stored.get(name) ?? EMPTY).value;
  }

  /** As somebody else would. */
  change(name: string, value: Value): void {
    const { version } = this.stored.get(name) ?? EMPTY;
    // Only the leading number counts: "3-ab12" leads to a version that starts with "4-". Reading
    // and storing happen in one go, so this can't be refused as `write` can.
    this.store(name, { version: `${Number.parseInt(version, 10) + 1}-${randomBytes(8).toString('hex')}-other`, value });
  }

  /** Takes a change only when it is based on what is stored. */
  write(name: string, record: StoredRecord, basedOn: string): boolean {
    if ((this.stored.get(name) ?? EMPTY).version !== basedOn) return false;
    this.store(name, record);
    return true;
  }

  private store(name: string, { version, value }: StoredRecord): void {
    // The round trip through JSON detaches the record from the caller's object and drops undefined
    // fields, such as the `start` of an asset that plays its whole file.
    this.stored.set(name, { version, value: JSON.parse(JSON.stringify(value)) });
    const [id, field] = name.split(':');
    // An asset becomes searchable with its media source, or with a value whose `assetType` is
    // "collection". Later changes don't list it twice.
    const type = field === 'media.source' ? 'media' : value.assetType === 'collection' ? 'collection' : '';
    if (type && !this.assets.some((asset) => asset.id === id)) this.assets.push({ id: id!, type });
    this.events.emit('change', name);
  }

  /**
   * A computed record has the same version each time, even when its value differs. What can't be
   * worked out comes back as an empty value.
   */
  async read(name: string): Promise<StoredRecord> {
    if (!name.endsWith('?')) return this.stored.get(name) ?? EMPTY;
    return { version: '1-computed', value: (await this.worked(name)) ?? {} };
  }

  private worked(name: string): Value | undefined | Promise<Value | undefined> {
    // The last colon counts, because the part before it can be JSON with colons of its own.
    const at = name.lastIndexOf(':');
    const [about, kind] = [name.slice(0, at), name.slice(at + 1)];
    if (kind === 'search?') return this.search(JSON.parse(about));
    if (kind === 'permission?') return { permissions: this.permissions(JSON.parse(about).asset) };
    if (kind === 'render.result?') return this.render(JSON.parse(about));
    if (kind === 'asset.title?') return this.valueOf(`${about}:general.title`);
    if (kind === 'asset.refs?') return { value: this.referringTo(about) };
    if (kind === 'asset.duration?') return this.duration(about);
    return kind === 'asset.created?' || kind === 'asset.modified?' ? { time: 1_760_000_000_000 } : undefined;
  }

  private search({ query, count }: { query: string; count: number }): Value {
    const type = query.split(':')[1];
    const isHidden = (id: string) => (this.valueOf(`${id}:general.tags`).value as string[])?.includes('nxt-deleted');
    const found = this.assets.filter((asset) => asset.type === type && !isHidden(asset.id)).map(({ id }) => id);
    // `total` counts the matches before the cut: with five assets found and a `count` of 2, there
    // are two hits and a total of 5.
    return { hits: found.slice(0, count), total: this.claimedTotal ?? found.length, relation: 'eq' };
  }

  /** Assets with the tag "protected" can only be read. */
  private permissions(asset: string): Value[] {
    const tags = this.valueOf(`${asset}:general.tags`).value as string[] | undefined;
    if (tags?.includes('protected')) return [{ type: 'asset', method: 'read' }];
    return [
      { type: 'asset', method: 'write' },
      { type: 'tag', tags: ['nxt-deleted'] },
    ];
  }

  /**
   * Finds the records of pipeline items that list this id, and gives the assets they belong to.
   */
  private referringTo(id: string): string[] {
    const holding = [...this.stored].filter(
      ([name, { value }]) => name.endsWith(':pipeline.items') && (value.value as string[]).includes(id),
    );
    return holding.map(([name]) => name.split(':')[0]!);
  }

  private sourceOf(asset: string): { path?: string | undefined; start?: number } {
    const { input, start } = this.valueOf(`${asset}:media.source`) as { input?: { file: string }; start?: number };
    // A start of 0 or none is left out, and `render` then takes 0.
    return { path: this.files.get(input?.file ?? ''), ...(start && { start }) };
  }

  private async duration(asset: string): Promise<Value | undefined> {
    const { path } = this.sourceOf(asset);
    const known = this.valueOf(`${asset}:measured`);
    // A stored duration saves the call of ffprobe. If that fails or prints nothing, the result is
    // undefined and `read` makes it an empty value.
    if (known.value || !path) return known;
    const asked = ['-v', 'error', '-show_entries', 'format=duration', '-of', 'csv=p=0', path];
    const { stdout } = await promisify(execFile)('ffprobe', asked).catch(() => ({ stdout: '' }));
    return stdout ? { value: Number(stdout) } : undefined;
  }

  private async render({ type, parent }: { type: string; parent: string }): Promise<Value> {
    const { path, start = 0 } = this.sourceOf(parent);
    const id = randomBytes(8).toString('hex');
    if (type === 'image') {
      // Taken one second into the part that the asset plays: a start of 12 asks for second 13.
      const picture = path && (await this.poster(path, start + 1));
      if (!picture) return { error: 'no picture' };
      this.rendered.set(`${id}.jpg`, picture);
      return { url: `/file/${id}.jpg` };
    }
    const drawn = path && (await drawWaveform(path));
    if (!drawn) return { error: 'no sound' };
    this.rendered.set(`${id}.audiowave`, drawn.peaks);
    return { id, files: [`${id}.mp4`, `${id}.audiowave`], audio: drawn.audio };
  }

  /**
   * Keeps the promise rather than the picture, so requests that come while ffmpeg is still drawing
   * share one run. Its outcome is kept as well, be it a picture or a failure.
   */
  private poster(path: string, second: number): ReturnType<typeof drawPoster> {
    const key = `${path}:${second}`;
    const known = this.posters.get(key) ?? drawPoster(path, second);
    this.posters.set(key, known);
    return known;
  }

  readonly userId = USER;
}
