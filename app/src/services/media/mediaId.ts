import { createHash } from 'node:crypto';
import { isNothing, numericReading } from '../../utils/looseValues.ts';

/** Names the same file on every computer and every source: by its name and size, wherever it lies. */
export function buildStableMediaId({ path, name, size }: { path?: string; name?: string; size?: unknown }): string {
  const file = path ? (path.split(/[\\/]/).findLast(Boolean) ?? 'Media') : name || 'media';
  const bytes = isNothing(size) || size === '' ? Number.NaN : numericReading(size);
  const identity = ['torva-media-v1', file.trim().toLowerCase().replace(/\s+/g, ' ')];
  identity.push(Number.isFinite(bytes) ? String(bytes) : '');
  return `media_${createHash('sha256').update(identity.join('\0')).digest('hex')}`;
}
