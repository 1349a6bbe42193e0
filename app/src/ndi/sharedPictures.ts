import { type FileHandle, mkdtemp, open, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { memoryFolder } from '../utils/memoryFolder.ts';
import type { SharedPicture } from './frames.ts';

/**
 * Full-size pictures on their way to another process: one file that stays in memory, cut into equal slots.
 * Copying happens on worker threads on both sides, so neither event loop stops for 8 MB.
 */
export class PictureWriter {
  readonly path: string;
  private readonly free: number[];
  private readonly taken = new Map<string, number>();

  private constructor(
    private readonly folder: string,
    private readonly file: FileHandle,
    readonly slotBytes: number,
    slots: number,
  ) {
    this.path = join(folder, 'pictures');
    this.free = Array.from({ length: slots }, (_, slot) => slot);
  }

  static async create(slots: number, slotBytes: number): Promise<PictureWriter> {
    const folder = await mkdtemp(join(memoryFolder(), 'torva-pictures-'));
    const file = await open(join(folder, 'pictures'), 'wx+', 0o600);
    return new PictureWriter(folder, file, slotBytes, slots);
  }

  /** Puts a picture into a free slot until it is released by its name. */
  async write(name: string, picture: Buffer): Promise<SharedPicture> {
    const slot = this.free.pop();
    if (slot === undefined) throw new Error('Every picture is still on its way');
    this.taken.set(name, slot);
    try {
      const { bytesWritten } = await this.file.write(picture, 0, picture.length, slot * this.slotBytes);
      if (bytesWritten < picture.length) throw new Error('The memory for shared files is full');
      return { slot, length: picture.length };
    } catch (error) {
      this.release(name);
      throw error;
    }
  }

  release(name: string): void {
    const slot = this.taken.get(name);
    if (slot !== undefined) this.free.push(slot);
    this.taken.delete(name);
  }

  /** Takes the file's name away once the other side has it open: then a crash leaves nothing behind. */
  async hide(): Promise<void> {
    // where an open file can't lose its name, closing removes it
    await rm(this.folder, { recursive: true, force: true }).catch(() => {});
  }

  async close(): Promise<void> {
    await this.file.close();
    await this.hide();
  }
}

export class PictureReader {
  private constructor(
    private readonly file: FileHandle,
    private readonly slotBytes: number,
  ) {}

  static async open(path: string, slotBytes: number): Promise<PictureReader> {
    return new PictureReader(await open(path, 'r'), slotBytes);
  }

  async read({ slot, length }: SharedPicture, into: Buffer): Promise<Buffer> {
    const { bytesRead } = await this.file.read(into, 0, length, slot * this.slotBytes);
    return into.subarray(0, bytesRead);
  }
}
