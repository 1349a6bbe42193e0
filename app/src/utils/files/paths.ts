import { isAbsolute, relative, resolve, sep } from 'node:path';

/** The absolute path of something named from outside, or null when it isn't strictly below the root. */
export function inside(root: string, path: string): string | null {
  if (path.includes('\0')) return null;
  const target = resolve(root, path);
  const way = relative(resolve(root), target);
  if (way === '' || way === '..' || way.startsWith(`..${sep}`) || isAbsolute(way)) return null;
  return target;
}
