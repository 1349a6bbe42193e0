/*
 * Keeps small pictures as files in one folder, each named by a hash of its source, key and format.
 * `get` and `put` both go through `run`, which lets them take turns and reads the folder before
 * the first task. In memory, a map of sizes is also the order of use, and `total` is its sum.
 * Whatever changes one has to change the other, or `prune` removes too much or too little.
 */
import { createHash, randomBytes } from 'node:crypto';
import { chmod, lstat, mkdir, readdir, readFile, rename, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { codeOf } from '../../../utils/errors.ts';
import { SerialQueue } from '../../../utils/turns/SerialQueue.ts';
import { type SourceOwner, sourceIdentity } from '../sourceIdentity.ts';
import { isPreview, type PreviewFormat } from './previewFormat.ts';

const MAX_BYTES = 256 * 1024 * 1024;
const DAY_MS = 24 * 60 * 60 * 1000;
const LOOKED_AT_ONCE = 32;
/**
 * Matches what `filename` makes; files with other names are neither counted nor deleted.
 */
const NAME = /^[\da-f]{64}\.(jpg|png|avif|svg)$/;
const TEMPORARY = /^\.preview-[\da-f]{32}$/;

/** Small pictures of media on this disk, those that were used last. One thing happens at a time. */
export class RecordPreviewCache {
  private readonly queue = new SerialQueue();
  private readonly maxBytes: number;
  private readonly maxAgeMs: number;
  /** Sizes by name, the ones used last at the end; nothing until the folder was read. */
  private index: Map<string, number> | null = null;
  private total = 0;

  constructor(
    private readonly root: string,
    { maxBytes = MAX_BYTES, maxAgeMs = DAY_MS } = {},
  ) {
    this.maxBytes = maxBytes;
    this.maxAgeMs = maxAgeMs;
  }

  /** A source that has changed its address or credentials has other previews. */
  filename(connection: SourceOwner, key: string, format: PreviewFormat): string {
    // JSON keeps the borders between the parts, so that "a" and "bc" don't hash like "ab" and "c".
    const identity = JSON.stringify([...sourceIdentity(connection), key, format]);
    return `${createHash('sha256').update(identity).digest('hex')}.${format}`;
  }

  get(connection: SourceOwner, key: string, format: PreviewFormat): Promise<Buffer | null> {
    const name = this.filename(connection, key, format);
    return this.run(async (index) => {
      const size = index.get(name);
      if (size === undefined) return null;
      const bytes = await this.read(name, format);
      // A file that no longer counts leaves the folder and the total at once.
      if (!bytes) await this.remove(name);
      else {
        // A Map keeps the place of a key that is set again, so it has to go first to come last.
        index.delete(name);
        index.set(name, size);
      }
      return bytes;
    });
  }

  put(connection: SourceOwner, key: string, format: PreviewFormat, bytes: Buffer): Promise<void> {
    const name = this.filename(connection, key, format);
    return this.run(async (index) => {
      // Checked before anything is written: a refused picture leaves an older one under that name
      // as it was.
      if (bytes.length > this.maxBytes || !isPreview(bytes, format)) {
        throw new Error('Invalid or oversized record preview');
      }
      // In the same folder, so that the rename stays on one file system and no half-written
      // picture gets the final name.
      const temporary = join(this.root, `.preview-${randomBytes(16).toString('hex')}`);
      try {
        await writeFile(temporary, bytes, { flag: 'wx', mode: 0o600 });
        await rename(temporary, join(this.root, name));
      } finally {
        // After a successful rename nothing is left here, which `force` accepts.
        await rm(temporary, { force: true });
      }
      // 100 bytes in place of 80 add only 20.
      this.total += bytes.length - (index.get(name) ?? 0);
      index.delete(name);
      index.set(name, bytes.length);
      // The new one is last in the order and fits by itself, so pruning stops before it.
      await this.prune();
    });
  }

  private run<Result>(task: (index: Map<string, number>) => Promise<Result>): Promise<Result> {
    return this.queue.run('', async () => {
      // If reading fails before the index is set, the next task tries again.
      if (!this.index) await this.readFolder();
      return task(this.index!);
    });
  }

  /** Nothing for one that is gone, too old or no picture any more. */
  private async read(name: string, format: PreviewFormat): Promise<Buffer | null> {
    const path = join(this.root, name);
    try {
      const found = await lstat(path);
      // Age counts from writing, since `get` leaves the file's time alone. `lstat` doesn't follow
      // links, so a link is no file here.
      const isFresh = found.isFile() && found.size <= this.maxBytes && Date.now() - found.mtimeMs < this.maxAgeMs;
      const bytes = isFresh ? await readFile(path) : null;
      return bytes && isPreview(bytes, format) ? bytes : null;
    } catch (error) {
      if (codeOf(error) === 'ENOENT') return null;
      throw error;
    }
  }

  private async readFolder(): Promise<void> {
    await mkdir(this.root, { recursive: true, mode: 0o700 });
    if (process.platform !== 'win32') await chmod(this.root, 0o700);
    const names = await readdir(this.root);
    const previews: { name: string; size: number; mtimeMs: number }[] = [];
    const known = names.filter((name) => NAME.test(name) || TEMPORARY.test(name));
    for (let first = 0; first < known.length; first += LOOKED_AT_ONCE) {
      const looks = known.slice(first, first + LOOKED_AT_ONCE).map(async (name) => {
        const found = await lstat(join(this.root, name)).catch(() => null);
        if (!found?.isFile()) return;
        // A temporary file this old was left by a write that never finished; younger ones stay.
        if (NAME.test(name)) previews.push({ name, size: found.size, mtimeMs: found.mtimeMs });
        else if (Date.now() - found.mtimeMs >= DAY_MS) await rm(join(this.root, name), { force: true });
      });
      await Promise.all(looks);
    }
    // Times of use aren't stored, so after a restart the oldest written go first.
    previews.sort((a, b) => a.mtimeMs - b.mtimeMs);
    this.index = new Map(previews.map(({ name, size }) => [name, size]));
    this.total = previews.reduce((sum, { size }) => sum + size, 0);
    await this.prune();
  }

  private async prune(): Promise<void> {
    for (const name of this.index!.keys()) {
      if (this.total <= this.maxBytes) return;
      await this.remove(name);
    }
  }

  private async remove(name: string): Promise<void> {
    // File first: if this throws, the index still counts what is still on disk.
    await rm(join(this.root, name), { force: true });
    this.total -= this.index!.get(name) ?? 0;
    this.index!.delete(name);
  }
}
