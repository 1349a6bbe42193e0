import { messageOf } from '../../../utils/errors.ts';
import type { TricasterConnection } from '../../switchers/TricasterConnectionService.ts';
import type { PreviewFormat } from './previewFormat.ts';
import type { RecordPreviewCache } from './RecordPreviewCache.ts';

export interface KeptPreview {
  bytes: Buffer;
  format: PreviewFormat;
}

/** Previews on this disk. One that can't be read or written only costs time. */
export class KeptPreviews {
  constructor(
    private readonly cache: RecordPreviewCache,
    private readonly tag: string,
  ) {}

  /** The one that is there in one of these formats, or what is made now. */
  async getOr(
    connection: TricasterConnection,
    key: string,
    formats: PreviewFormat[],
    make: () => Promise<KeptPreview>,
  ): Promise<KeptPreview> {
    for (const format of formats) {
      const bytes = await this.cache.get(connection, key, format).catch((error) => {
        console.warn(`[${this.tag}] Could not read preview:`, messageOf(error));
        return null;
      });
      if (bytes) return { bytes, format };
    }
    const made = await make();
    this.cache.put(connection, key, made.format, made.bytes).catch((error) => {
      console.warn(`[${this.tag}] Could not save preview:`, messageOf(error));
    });
    return made;
  }
}
