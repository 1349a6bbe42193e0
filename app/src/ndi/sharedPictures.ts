import { existsSync } from 'node:fs';
import { type FileHandle, mkdtemp, open, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { SharedPicture } from './frames.ts';

/**
 * Full-size pictures on their way to another process: one file that stays in memory, cut into equal slots.
 * Copying happens on worker threads on both sides, so neither event loop stops for 8 MB.
 */
export class PictureWriter {
  readonly path: string;
  private readonly free: number[];
  private constructor(
    private readonly folder: string,
    private readonly file: FileHandle,
    private readonly slotBytes: number,
    slots: number,
  ) {
    this.path = join(folder, 'pictures');
    this.free = Array.from({ length: slots }, (_, slot) => slot);
  }

  static async create(slots: number, slotBytes: number): Promise<PictureWriter> {
    const folder = await mkdtemp(join(existsSync('/dev/shm') ? '/dev/shm' : tmpdir(), 'torva-pictures-'));
    const file = await open(join(folder, 'pictures'), 'wx+', 0o600);
    return new PictureWriter(folder, file, slotBytes, slots);
  }

  /** Puts a picture into a free slot; null when every slot is still being read. */
  async write(picture: Buffer): Promise<SharedPicture | null> {
    const slot = this.free.pop();
    if (slot === undefined) return null;
    try {
      await this.file.write(picture, 0, picture.length, slot * this.slotBytes);
      return { slot, length: picture.length };
    } catch (error) {
      this.free.push(slot);
      throw error;
    }
  }

  release(slot: number): void {
    this.free.push(slot);
  }

  async close(): Promise<void> {
    await this.file.close();
    await rm(this.folder, { recursive: true, force: true });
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
