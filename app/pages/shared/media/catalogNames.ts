import type { MediaClip } from '../../../shared/media.ts';
import type { MediaCatalogCollection, MediaCatalogItem, SnapshotItem } from '../../../shared/mediaCatalog.ts';
import type { MediaLibraryItem } from '../../../shared/mediaLibrary.ts';
import { fileKey, nameAtSource } from './files.ts';

/** As much of a media source as its files' names depend on. */
export interface Source {
  id: number;
  name: string;
  sourceType: string;
  url: string;
}

/** What the catalog says of a file. */
export interface Entry {
  id: MediaCatalogItem['id'];
  favorite: boolean;
  isGone: boolean;
}

/** What people have said of files, by `fileKey`. */
export type Known = Readonly<Record<string, MediaLibraryItem>>;

export type CatalogFile = MediaClip & { entry: Entry };

/** Where a TriCaster has its shares. */
const DRIVE = 'D:\\';

const rootOf = ({ sourceType, url }: Source) =>
  sourceType === 'local_folder' ? url : sourceType === 'tricaster' ? DRIVE : '';

/** What the catalog calls a file: below the root of its source, with `/`. */
export function nameInCatalog(source: Source, path: string): string {
  const root = rootOf(source);
  const below = path.startsWith(root) ? path.slice(root.length) : path;
  return below.replaceAll('\\', '/').replace(/^\/+/, '');
}

/** What the source calls it, in the very letters that rows and the library know it by. */
export function pathInSource(source: Source, name: string): string {
  const root = rootOf(source);
  const slash = root.includes('\\') ? '\\' : '/';
  const path = name.replaceAll('/', slash);
  const isWhole = !root || (source.sourceType === 'tricaster' && /^[a-z]:/i.test(name));
  return isWhole ? path : `${root.replace(/[\\/]$/, '')}${slash}${path}`;
}

/** A listed file as the catalog takes it, under the name and identity that the library gave it. */
export function snapshotItem(source: Source, clip: MediaClip, known: Known, seconds: number | undefined): SnapshotItem {
  const { path, size, createdAt, changedAt, virtualFolder } = clip;
  const item = known[fileKey(clip)];
  const mediaId = item?.mediaId ?? clip.mediaId;
  return {
    path: nameInCatalog(source, path),
    name: item?.name || nameAtSource(clip),
    ...(mediaId && { mediaId }),
    ...(size !== undefined && { size }),
    ...(virtualFolder !== undefined && { virtualFolder }),
    ...(seconds && { duration: seconds }),
    ...(item?.tags.length && { tags: item.tags }),
    ...(createdAt && { createdAt }),
    ...(changedAt && { changedAt }),
  };
}

/** The store's own times are UTC without saying so. */
const timeOf = (text: string) => Date.parse(text.includes('T') ? text : `${text.replace(' ', 'T')}Z`) || 0;

/** The file that an entry stands for. */
export function fileOf(
  item: MediaCatalogItem | MediaCatalogCollection['previewItems'][number],
  source: Source,
): CatalogFile {
  const path = pathInSource(source, item.relative_path);
  return {
    id: String(item.id),
    connectionId: source.id,
    connectionName: source.name,
    sourceType: source.sourceType,
    source: 'catalog',
    name: item.name,
    alias: item.name,
    path,
    filename: path,
    ddr: '',
    ddrLabel: '',
    index: 0,
    duration: item.duration,
    frameRate: '',
    type: item.media_type,
    ...('size' in item && { size: item.size }),
    createdAt: timeOf(item.created_at),
    changedAt: timeOf(item.changed_at),
    mediaId: item.media_id,
    virtualFolder: item.virtual_folder,
    entry: { id: item.id, favorite: item.favorite, isGone: 'status' in item && item.status === 'offline' },
  };
}
