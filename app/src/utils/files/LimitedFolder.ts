import { readdir, readFile, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { Shelf } from '../kept/Shelf.ts';
import { replaceFile } from './onDisk.ts';

/** Files that can be had again at any time, in a limited room: the oldest go first. */
export class LimitedFolder {
  private files: Promise<Shelf<string>> | undefined;

  constructor(
    private readonly path: string,
    private readonly room: number,
  ) {}

  read(name: string): Promise<Buffer | null> {
    return readFile(join(this.path, name)).catch(() => null);
  }

  async write(name: string, content: Buffer): Promise<void> {
    await replaceFile(join(this.path, name), content);
    await this.keep(name, content.length);
  }

  /** Makes room for a file that has come there. */
  async keep(name: string, size: number): Promise<void> {
    this.files ??= this.found();
    const files = await this.files;
    files.remove(name);
    files.put(name, size);
    for (let oldest = files.surplus(); oldest !== undefined; oldest = files.surplus()) {
      files.remove(oldest);
      await rm(join(this.path, oldest), { force: true });
    }
  }

  /** What earlier runs left, in the order of its age. */
  private async found(): Promise<Shelf<string>> {
    const known: { name: string; size: number; mtimeMs: number }[] = [];
    for (const name of await readdir(this.path)) {
      const file = await stat(join(this.path, name)).catch(() => null);
      if (file?.isFile()) known.push({ name, size: file.size, mtimeMs: file.mtimeMs });
    }
    const files = new Shelf<string>(this.room);
    for (const { name, size } of known.sort((a, b) => a.mtimeMs - b.mtimeMs)) files.put(name, size);
    return files;
  }
}
