/** A frame on the wire: the lengths of its description and its bytes, the description as JSON, the bytes. */
export type Description =
  | {
      type: 'video';
      xres: number;
      yres: number;
      frameRateN: number;
      frameRateD: number;
      pictureAspectRatio: number;
      frameFormatType: number;
      timecode: string;
    }
  | { type: 'audio'; sampleRate: number; channels: number; samples: number; stride: number; timecode: string };

const PREFIX_BYTES = 8;
const MAX_DESCRIPTION_BYTES = 4096;
/** A picture of 7680 × 4320 is the largest that an output can have. */
const MAX_CONTENT_BYTES = 7680 * 4320 * 4;

export function headOf(description: Description, contentBytes: number): Buffer {
  const text = Buffer.from(JSON.stringify(description));
  const prefix = Buffer.allocUnsafe(PREFIX_BYTES);
  prefix.writeUInt32LE(text.length, 0);
  prefix.writeUInt32LE(contentBytes, 4);
  return Buffer.concat([prefix, text]);
}

export type Deliver = (description: Description, content: Buffer<ArrayBuffer>) => void;
/** Gives the memory for a frame's bytes. */
export type MemoryFor = (bytes: number) => Buffer<ArrayBuffer>;

/** Puts arriving bytes together into frames. Unless told otherwise, every frame gets memory of its own. */
export class FrameReader {
  private part = Buffer.allocUnsafe(PREFIX_BYTES);
  private filled = 0;
  private contentBytes = 0;
  private description: Description | null = null;
  private stage: 'prefix' | 'description' | 'content' = 'prefix';

  constructor(
    private readonly deliver: Deliver,
    private readonly memoryFor: MemoryFor = Buffer.allocUnsafeSlow,
  ) {}

  /** Where the next bytes belong. */
  room(): Buffer {
    return this.part.subarray(this.filled);
  }

  /** So many have come there. */
  took(bytes: number): void {
    this.filled += bytes;
    while (this.filled === this.part.length) this.next();
  }

  private next(): void {
    const part = this.part;
    this.filled = 0;
    if (this.stage === 'prefix') {
      const textBytes = part.readUInt32LE(0);
      this.contentBytes = part.readUInt32LE(4);
      if (textBytes === 0 || textBytes > MAX_DESCRIPTION_BYTES || this.contentBytes > MAX_CONTENT_BYTES) {
        throw new Error('This is no source of loopback-ndi');
      }
      this.part = Buffer.allocUnsafe(textBytes);
      this.stage = 'description';
    } else if (this.stage === 'description') {
      this.description = JSON.parse(part.toString()) as Description;
      this.part = this.memoryFor(this.contentBytes);
      this.stage = 'content';
    } else {
      this.part = Buffer.allocUnsafe(PREFIX_BYTES);
      this.stage = 'prefix';
      if (this.description) this.deliver(this.description, part);
    }
  }
}
