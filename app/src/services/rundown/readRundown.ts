import type { PlaylistItem } from '../../../shared/rundown.ts';
import type { PlaylistRepository } from '../../repositories/rundown/PlaylistRepository.ts';
import { recordFromJson } from '../../utils/looseValues.ts';
import { normalizePlacementDbValue } from './placement.ts';
import { toPlaylistItem } from './playlistItem.ts';
import { synchronizeStandardLogoRows } from './standardLogos.ts';

type Repairs = Map<number, { data?: string; placement?: string }>;

/** A whole rundown in its order. Rows that share a logo get it, and older placements their present form. */
export function readRundown(
  repository: PlaylistRepository,
  rundown: number,
  { repairs: mayRepair = true } = {},
): PlaylistItem[] {
  const rows = repository.rows(rundown).map((row) => ({ row, template: row.template, data: recordFromJson(row.data) }));
  const repairs: Repairs = new Map();
  for (const { row, data } of synchronizeStandardLogoRows(rows)) {
    row.data = JSON.stringify(data);
    repairs.set(row.id, { data: row.data });
  }
  for (const { row } of rows) {
    if (row.placement === null) continue;
    const placement = normalizePlacementDbValue(row.placement);
    if (placement === row.placement) continue;
    row.placement = placement;
    repairs.set(row.id, { ...repairs.get(row.id), placement });
  }
  if (mayRepair && repairs.size > 0) store(repairs, repository);
  return rows.map(({ row, data }) => toPlaylistItem(row, data));
}

/** What a reader sees doesn't depend on the repair: a failing one never fails the read. */
function store(repairs: Repairs, repository: PlaylistRepository): void {
  try {
    repository.inTransaction(() => {
      for (const [rowKey, repair] of repairs) repository.update(rowKey, repair);
    });
  } catch (error) {
    console.warn('[PlaylistService] Repairing rows failed:', error);
  }
}
