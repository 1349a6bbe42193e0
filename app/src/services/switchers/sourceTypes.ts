import type { SourceType } from '../../../shared/media.ts';
import { asText } from '../../utils/looseValues.ts';

export type { SourceType };

/** Every name that a source type has or once had. */
const NAMES: Record<string, SourceType> = {
  record_library: 'record_library',
  blackmagic: 'blackmagic_atem',
  atem: 'blackmagic_atem',
  blackmagic_atem: 'blackmagic_atem',
  media_server: 'media_server',
  media_library: 'media_server',
  local_folder: 'local_folder',
  local_media: 'local_folder',
};

const LABELS: Record<SourceType, string> = {
  tricaster: 'TriCaster',
  blackmagic_atem: 'Blackmagic ATEM',
  media_server: 'Media Server',
  record_library: 'Record / WebDAV Library',
  local_folder: 'Local Media Folder',
};

export function normalizeSourceType(value: unknown): SourceType {
  return NAMES[asText(value).trim().toLowerCase().replaceAll('-', '_')] ?? 'tricaster';
}

/** A connection as the database has it, or as a page wrote it. */
interface Typed {
  source_type?: unknown;
  sourceType?: unknown;
}

export function sourceTypeOf({ source_type, sourceType }: Typed): SourceType {
  return normalizeSourceType(source_type || sourceType);
}

export const getConnectionSourceLabel = (connection: Typed): string => LABELS[sourceTypeOf(connection)];
