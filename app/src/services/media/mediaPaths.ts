export { inferMediaType } from '../../../shared/mediaType.ts';

/** The same for every way to write a path: devices take either slash, and any case. */
export const normalizeMediaPath = (path: string): string =>
  path
    .trim()
    .replace(/[\\/]+/g, '\\')
    .toLowerCase();

/** The name of a file as people read it, wherever it lies. */
export function basename(path: string): string {
  return (path.split(/[\\/]/).at(-1) || path).replace(/\.[a-z\d]{1,6}$/i, '');
}

/** The same for the same file at the same place of a list, whenever it is listed. */
export function stableClipId(connectionId: number, value: string, index: number): string {
  const text = `${connectionId}:${value}:${index}`;
  let hash = 0;
  for (let at = 0; at < text.length; at += 1) hash = (Math.imul(hash, 31) + text.charCodeAt(at)) | 0;
  return `${connectionId}-${Math.abs(hash)}`;
}
