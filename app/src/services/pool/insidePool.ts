import { inside } from '../../utils/files/paths.ts';
import { askFiles } from '../media/fileCalls.ts';
import { staysInside } from '../media/sources/folderFiles.ts';
import type { SourceFolder } from '../media/sources/SourceFolder.ts';

/**
 * The full path of something in the pool, named by a path below it or by a full one; null when it lies elsewhere, also
 * behind a link. Nothing else decides what others may read, write and delete.
 */
export async function insidePool({ root }: SourceFolder, named: string): Promise<string | null> {
  const path = inside(root, named);
  return path && (await askFiles(root, () => staysInside(root, path))) ? path : null;
}
