/** A file as the shares of a TriCaster have it. */
export interface SharedFile {
  share: string;
  /** Below the share, with `/`. */
  inner: string;
}

const KNOWN = ['Media', 'Sessions', 'Users'];

/** The share that a TriCaster's own path names, such as `D:\Media\Clips\a.mov` or `\\tricaster\Media\a.mov`. */
export function resolveMediaShare(mediaPath: string): SharedFile | null {
  const path = mediaPath.trim();
  const [, network, below = ''] = /^\\\\[^\\/]+\\([^\\/]*[^\\/.][^\\/]*)(?:\\(.*))?$/s.exec(path) ?? [];
  if (network) return { share: network, inner: withSlashes(below) };
  const [, known, rest = ''] =
    /^(?:[a-z]:\\)?(media|sessions|users)(?:\\(.*))?$/is.exec(path.replace(/[\\/]+/g, '\\')) ?? [];
  const share = KNOWN.find((name) => name.toLowerCase() === known?.toLowerCase());
  return share ? { share, inner: withSlashes(rest) } : null;
}

const withSlashes = (path: string) =>
  path
    .split(/[\\/]+/)
    .filter(Boolean)
    .join('/');
