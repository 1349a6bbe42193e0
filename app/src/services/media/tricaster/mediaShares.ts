/** A file as the shares of a TriCaster have it. */
export interface SharedFile {
  share: string;
  /** Below the share, with `/`. */
  inner: string;
}

/** Those that every TriCaster has; of the last one it lists only what it tells of itself. */
export const SHARES = ['Media', 'Sessions', 'Users'];
export const SCANNED = ['Media', 'Sessions'];

/** The share that a TriCaster's own path names, such as `D:\Media\Clips\a.mov` or `\\tricaster\Media\a.mov`. */
export function resolveMediaShare(mediaPath: string): SharedFile | null {
  const path = mediaPath.trim();
  const [, network, below = ''] = /^\\\\[^\\/]+\\([^\\/]*[^\\/.][^\\/]*)(?:\\(.*))?$/s.exec(path) ?? [];
  if (network) return { share: asKnown(network) ?? network, inner: withSlashes(below) };
  const [, known, rest = ''] =
    /^(?:[a-z]:\\)?(media|sessions|users)(?:\\(.*))?$/is.exec(path.replace(/[\\/]+/g, '\\')) ?? [];
  const share = known && asKnown(known);
  return share ? { share, inner: withSlashes(rest) } : null;
}

const asKnown = (share: string) => SHARES.find((name) => name.toLowerCase() === share.toLowerCase());

const withSlashes = (path: string) =>
  path
    .split(/[\\/]+/)
    .filter(Boolean)
    .join('/');
