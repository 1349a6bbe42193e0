import { mkdir } from 'node:fs/promises';
import { askFiles } from '../media/fileCalls.ts';
import type { SourceFolder } from '../media/sources/SourceFolder.ts';

/** Makes the pool's folder, also again when somebody has removed it. */
export const makePool = ({ root }: SourceFolder): Promise<unknown> =>
  askFiles(root, () => mkdir(root, { recursive: true }));
