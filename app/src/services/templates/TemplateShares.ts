import { randomUUID } from 'node:crypto';
import { access, mkdir, readFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { config } from '../../config/index.ts';
import { codeOf } from '../../utils/errors.ts';
import { entriesOf } from '../../utils/files/filesBelow.ts';
import { storeInRoom } from '../../utils/files/storageRoom.ts';

export const TEMPLATE_SHARE_MAX_BYTES = 24 * 1024 * 1024;
const TEMPLATE_SHARE_MAX_AGE_MS = 30 * 24 * 60 * 60 * 1000;

export interface TemplateShareMetadata {
  shareId: string;
  ownerId: number;
  receiverId: number | null;
  teamId: number | null;
  name: string;
  createdAt: number;
  bytes: number;
}

const isExpired = ({ createdAt }: TemplateShareMetadata) => Date.now() - (createdAt || 0) > TEMPLATE_SHARE_MAX_AGE_MS;

type NewShare = Pick<TemplateShareMetadata, 'ownerId' | 'receiverId' | 'teamId' | 'name'>;

/** Template packages on their way from one user to another. A chat message carries only the share's id. */
export class TemplateShares {
  constructor(
    private readonly folder = join(config.paths.data, 'template-shares'),
    /** Bytes that each account may have under way. */
    private readonly most?: number,
  ) {}

  /** The metadata comes last: a share without it is none. */
  async add(share: NewShare, data: Buffer): Promise<TemplateShareMetadata> {
    const shareId = randomUUID();
    const name = share.name.slice(0, 120) || 'Shared Template';
    const metadata = { shareId, ...share, name, createdAt: Date.now(), bytes: data.length };
    await mkdir(this.folder, { recursive: true });
    const place = join(this.folder, String(share.ownerId));
    const room = { place, taken: () => this.sizeOf(share.ownerId), coming: data.length, most: this.most };
    return storeInRoom(room, async () => {
      await writeFile(this.file(shareId, 'zip'), data, { flag: 'wx' });
      await writeFile(this.file(shareId, 'json'), JSON.stringify(metadata), { flag: 'wx' });
      return metadata;
    });
  }

  /** What somebody has under way, in bytes. Shares over their age are deleted in passing. */
  private async sizeOf(ownerId: number): Promise<number> {
    let size = 0;
    for (const { name } of entriesOf(this.folder).filter((entry) => entry.name.endsWith('.json'))) {
      const shareId = name.slice(0, -'.json'.length);
      const share = await this.readMetadata(shareId).catch(() => null);
      if (share && isExpired(share)) await this.delete(shareId);
      else if (share?.ownerId === ownerId) size += share.bytes;
    }
    return size;
  }

  private async delete(shareId: string): Promise<void> {
    for (const extension of ['json', 'zip']) await rm(this.file(shareId, extension), { force: true });
  }

  private async readMetadata(shareId: string): Promise<TemplateShareMetadata> {
    return JSON.parse(await readFile(this.file(shareId, 'json'), 'utf8'));
  }

  /** A share that lacks one of its files or is over its age is nothing. */
  async readTemplateShare(shareId: string): Promise<{ metadata: TemplateShareMetadata; zipPath: string } | null> {
    if (!/^[\da-f-]{36}$/i.test(shareId)) return null;
    const id = shareId.toLowerCase();
    const zipPath = this.file(id, 'zip');
    try {
      await access(zipPath);
      const metadata = await this.readMetadata(id);
      return isExpired(metadata) ? null : { metadata, zipPath };
    } catch (error) {
      if (codeOf(error) === 'ENOENT') return null;
      throw error;
    }
  }

  private file(shareId: string, extension: string): string {
    return join(this.folder, `${shareId}.${extension}`);
  }
}
