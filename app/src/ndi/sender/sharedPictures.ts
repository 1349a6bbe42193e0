import { readSync, writeSync } from 'node:fs';
import { type FileHandle, mkdtemp, open, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { memoryFolder } from '../../utils/files/memoryFolder.ts';
import type { SharedPicture } from '../frames.ts';
import { hold, letGo } from '../pictures/heldPictures.ts';

/** The file as both sides know it. */
export interface PictureMemory {
  path: string;
  slotBytes: number;
  outputs: string[];
}

const placeOfNote = ({ slotBytes, outputs }: PictureMemory, outputId: string): number =>
  outputs.length * SLOTS_FOR_OUTPUT * slotBytes + outputs.indexOf(outputId) * NOTE_BYTES;

/** A picture in its place, for as long as somebody needs it there. */
interface Placed {
  place: SharedPicture;
  holders: number;
  written: Promise<void>;
  isWritten: boolean;
}

/** Behind the pictures stands the number of the last one that each output has sent. */
const NOTE_BYTES = 4;

/** Of one output: two on their way, the newest, and one that was replaced while it was written. */
const SLOTS_FOR_OUTPUT = 4;

/**
 * Full-size pictures on their way to another process: one file that stays in memory, cut into equal slots.
 * Copying happens on worker threads on both sides, so neither event loop stops for 8 MB.
 */
export class PictureWriter {
  private readonly free: number[];
  private readonly newest = new Map<string, Placed>();
  private readonly sent = new Map<string, Placed>();
  private readonly note = Buffer.alloc(NOTE_BYTES);

  private constructor(
    private readonly folder: string,
    private readonly file: FileHandle,
    readonly layout: PictureMemory,
  ) {
    this.free = Array.from({ length: layout.outputs.length * SLOTS_FOR_OUTPUT }, (_, slot) => slot);
  }

  static async create(outputs: string[], slotBytes: number): Promise<PictureWriter> {
    const folder = await mkdtemp(join(memoryFolder(), 'torva-pictures-'));
    const path = join(folder, 'pictures');
    const file = await open(path, 'wx+', 0o600).catch(async (error) => {
      await rm(folder, { recursive: true, force: true });
      throw error;
    });
    return new PictureWriter(folder, file, { path, slotBytes, outputs });
  }

  /** The number of the last picture that the other side has sent. */
  lastSent(outputId: string): number {
    const known = readSync(this.file.fd, this.note, 0, NOTE_BYTES, placeOfNote(this.layout, outputId));
    return known === NOTE_BYTES ? this.note.readUInt32LE() : 0;
  }

  /** Copies an output's newest picture as soon as it is painted: once it is due, nothing is left to wait for. */
  prepare(outputId: string, version: number, picture: Buffer): void {
    if (this.newest.get(outputId)?.isWritten === false) return; // slow memory gets no more to do
    this.place(outputId, version, picture).written.catch(() => {});
  }

  /** Where a picture lies until it is released by its name. One that goes out again is not copied again. */
  async send(name: string, outputId: string, version: number, picture: Buffer): Promise<SharedPicture> {
    const known = this.newest.get(outputId);
    const placed = known?.place.version === version ? known : this.place(outputId, version, picture);
    placed.holders += 1;
    this.sent.set(name, placed);
    try {
      await placed.written;
      return placed.place;
    } catch (error) {
      this.release(name);
      throw error;
    }
  }

  release(name: string): void {
    this.leave(this.sent.get(name));
    this.sent.delete(name);
  }

  private place(outputId: string, version: number, picture: Buffer): Placed {
    this.leave(this.newest.get(outputId));
    this.newest.delete(outputId);
    const slot = this.free.pop();
    if (slot === undefined) throw new Error('Every picture is still on its way');
    const placed = { place: { slot, length: picture.length, version }, holders: 2, isWritten: false } as Placed;
    placed.written = this.write(picture, slot).finally(() => {
      placed.isWritten = true;
      this.leave(placed);
    });
    this.newest.set(outputId, placed);
    return placed;
  }

  private async write(picture: Buffer, slot: number): Promise<void> {
    hold(picture);
    try {
      const { bytesWritten } = await this.file.write(picture, 0, picture.length, slot * this.layout.slotBytes);
      if (bytesWritten < picture.length) throw new Error('The memory for shared files is full');
    } finally {
      letGo(picture);
    }
  }

  private leave(placed: Placed | undefined): void {
    if (!placed) return;
    placed.holders -= 1;
    if (placed.holders === 0) this.free.push(placed.place.slot);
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
    private readonly layout: PictureMemory,
  ) {}

  static async open(layout: PictureMemory): Promise<PictureReader> {
    return new PictureReader(await open(layout.path, 'r+'), layout);
  }

  async read({ slot, length }: SharedPicture, into: Buffer): Promise<Buffer> {
    const { bytesRead } = await this.file.read(into, 0, length, slot * this.layout.slotBytes);
    return into.subarray(0, bytesRead);
  }

  noteSent(outputId: string, id: number): void {
    const note = Buffer.alloc(NOTE_BYTES);
    note.writeUInt32LE(id);
    writeSync(this.file.fd, note, 0, NOTE_BYTES, placeOfNote(this.layout, outputId));
  }
}
