import { type FileHandle, open, readdir, stat } from 'node:fs/promises';
import path from 'node:path';
import { HEADER_BYTES, SLOTS, TOKEN_BYTES } from './pictureWriter.ts';

/** The file that a page's pictures come through, found in the browser's profile by the name the page gave it. */
export class FrameFile {
  private readonly file: FileHandle;
  private readonly pictureBytes: number;
  private readonly spare: Buffer[] = [];

  private constructor(file: FileHandle, pictureBytes: number) {
    this.file = file;
    this.pictureBytes = pictureBytes;
  }

  static async find(profile: string, token: string, pictureBytes: number): Promise<FrameFile> {
    const size = HEADER_BYTES + SLOTS * pictureBytes;
    const folder = path.join(profile, 'Default', 'File System');
    for (const name of await readdir(folder, { recursive: true })) {
      const candidate = path.join(folder, name);
      const found = await stat(candidate).catch(() => null);
      if (found?.size !== size) continue;
      const file = await open(candidate, 'r+');
      const { buffer } = await file.read(Buffer.alloc(TOKEN_BYTES), 0, TOKEN_BYTES, 0);
      if (buffer.toString() === token) return new FrameFile(file, pictureBytes);
      await file.close();
    }
    throw new Error('The browser keeps no frame file');
  }

  /** The road of every full picture: one copy, made beside the event loop. */
  async take(slot: number): Promise<Buffer> {
    const picture = this.spare.pop() ?? Buffer.allocUnsafeSlow(this.pictureBytes);
    await this.file.read(picture, 0, picture.length, HEADER_BYTES + slot * this.pictureBytes);
    await this.file.write(Buffer.alloc(1), 0, 1, TOKEN_BYTES + slot);
    return picture;
  }

  /** Memory for the next picture, of one that nobody reads any more. */
  reuse(picture: Buffer): void {
    this.spare.push(picture);
  }

  close(): Promise<void> {
    return this.file.close();
  }
}
