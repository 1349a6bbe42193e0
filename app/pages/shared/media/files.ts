import type { MediaClip } from '../../../shared/media.ts';

export const fileKey = ({ connectionId, path }: Pick<MediaClip, 'connectionId' | 'path'>) => `${connectionId}:${path}`;
/** Another one once the file was replaced. */
export const contentKey = (file: Pick<MediaClip, 'connectionId' | 'path' | 'size'>) => `${fileKey(file)}:${file.size}`;
export const fileName = (path: string) => path.split(/[\\/]/).at(-1) ?? '';

/** Record libraries know their files by titles, and play parts of them. */
export const isAsset = ({ sourceType }: Pick<MediaClip, 'sourceType'>) => sourceType === 'record_library';

/** What a file is called at its source. */
export const nameAtSource = (file: Pick<MediaClip, 'path' | 'name' | 'sourceType'>) =>
  isAsset(file) ? file.name : fileName(file.path);
