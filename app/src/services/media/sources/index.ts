/*
 * Finds the media source that serves a connection. The connection's source type is the key into
 * one table of implementations, so callers work with the shared interface and a new kind needs
 * only an entry here. A type without an entry has no media files.
 */
import { refusal } from '../../../utils/errors.ts';
import { getConnectionSourceLabel, type SourceType, sourceTypeOf } from '../../switchers/sourceTypes.ts';
import type { TricasterConnection } from '../../switchers/TricasterConnectionService.ts';
import { localFolder } from './localFolder.ts';
import type { MediaSource } from './MediaSource.ts';
import { mediaServer } from './mediaServer.ts';
import { recordLibrary } from './recordLibrary.ts';
import { tricaster } from './tricaster.ts';

const SOURCES: Partial<Record<SourceType, MediaSource>> = {
  local_folder: localFolder,
  media_server: mediaServer,
  record_library: recordLibrary,
  tricaster,
};

type Typed = Parameters<typeof sourceTypeOf>[0];

export const hasMedia = (connection: Typed): boolean => sourceTypeOf(connection) in SOURCES;

/**
 * Refuses in the caller's own words where `unable` is given, otherwise with the label of the
 * connection's type.
 */
export function mediaSourceOf(connection: TricasterConnection, unable?: string): MediaSource {
  const source = SOURCES[sourceTypeOf(connection)];
  if (source) return source;
  throw refusal(unable ?? `A ${getConnectionSourceLabel(connection)} has no media files`);
}
