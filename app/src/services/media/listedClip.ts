import type { MediaClip } from '../../../shared/media.ts';
import { basename, inferMediaType, stableClipId } from './mediaPaths.ts';

/** A file as every list tells of it, with what its source knows of it besides. */
export function listedClip<About extends Partial<MediaClip> & Pick<MediaClip, 'source'>>(
  { id, name }: { id: number; name: string },
  path: string,
  index: number,
  about: About,
) {
  const called = about.name ?? basename(path);
  return {
    id: stableClipId(id, path, index),
    connectionId: id,
    connectionName: name,
    name: called,
    alias: called,
    path,
    filename: path,
    ddr: '',
    ddrLabel: '',
    index,
    duration: null,
    frameRate: '',
    type: inferMediaType(path),
    ...about,
  };
}
