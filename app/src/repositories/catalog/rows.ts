import type { CatalogSourceType } from '../../../shared/mediaCatalog.ts';

/** What entries of both tables have. */
interface CatalogRow {
  id: number;
  media_id: string;
  name: string;
  relative_path: string;
  virtual_folder: string | null;
  media_type: string;
  duration: number | null;
  tags: string;
  favorite: number;
  created_at: string | null;
  updated_at: string | null;
}

/** A file of the pool. */
export interface OwnRow extends CatalogRow {
  source: string;
}

/** A file of another source. */
export interface SharedRow extends CatalogRow {
  source_key: string;
  source_type: CatalogSourceType;
  source_name: string;
}

export const OWN = 'media_catalog_items';
export const SHARED = 'media_catalog_shared_items';
export const FOLDERS = 'media_catalog_shared_folders';

/** The two tables number their entries on their own. */
export interface EntryRef {
  isShared: boolean;
  id: number;
}

/** An account or team, as the statements name it. */
export interface ScopeValues {
  userId: number | null;
  teamId: number | null;
  scopeKey: string;
}

export const IN_OWN_SCOPE = 'user_id = @userId AND team_id IS @teamId';
/**
 * What a record library holds is seen by the account alone that has a key to it. The plus sign: most files are of one
 * scope, and going through the table takes half the time of finding each by an index.
 */
export const IN_SHARED_SCOPE = `+scope_key = @scopeKey AND (source_type <> 'record_library' OR owner_user_id = @userId)`;
