import { copyFile, link, writeFile } from 'node:fs/promises';
import { cancelled } from './cancelled.ts';
import type { ExportProgress } from './exportTypes.ts';
import { framePath } from './filmFile.ts';

/** The pictures of a film in their order, and how far it is. */
export class Pictures {
  count = 0;
  private last = '';

  constructor(
    private readonly folder: string,
    private readonly signal: AbortSignal,
    private readonly tell: (progress: ExportProgress) => void,
  ) {}

  report(percent: number, phase: ExportProgress['phase'], detail: string): void {
    const whole = Math.min(100, Math.max(0, Math.round(percent)));
    this.tell({ percent: whole, phase, detail, frame: this.count });
  }

  checkpoint(): void {
    if (this.signal.aborted) throw cancelled();
  }

  /** Without a new picture the last one stands for this moment too. */
  async add(picture: Buffer | undefined): Promise<void> {
    const path = framePath(this.folder, this.count);
    if (picture) await writeFile(path, await withAlpha(requirePng(picture)));
    else if (!(await isLinked(this.last, path))) await copyFile(this.last, path);
    else return void this.count++;
    this.last = path;
    this.count++;
  }
}

const SIGNATURE = Buffer.from('89504e470d0a1a0a', 'hex');

/** A graphic shares its page with what takes the pictures, and can give anything in their place. */
function requirePng(picture: Buffer): Buffer {
  if (picture.subarray(0, SIGNATURE.length).equals(SIGNATURE)) return picture;
  throw new Error('The graphic gives something else than its picture');
}

const COLOUR_KIND_AT = 25;
const WITH_ALPHA = 6;

/**
 * The browser leaves out the alpha channel of a screenshot that is nowhere transparent. ffmpeg begins anew where the kind
 * of picture changes, and loses some.
 */
async function withAlpha(picture: Buffer): Promise<Buffer> {
  if (picture[COLOUR_KIND_AT] === WITH_ALPHA) return picture;
  const { default: sharp } = await import('sharp');
  return sharp(picture).toColourspace('srgb').ensureAlpha().png({ compressionLevel: 1 }).toBuffer();
}

/** Some file systems know no links, and others only so many of one file. */
const isLinked = (from: string, to: string) =>
  link(from, to).then(
    () => true,
    () => false,
  );
