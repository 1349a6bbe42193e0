import type { PlaylistItem } from '../../../shared/rundown.ts';
import type { RundownRow } from '../../repositories/rundown/PlaylistRepository.ts';
import { asText, recordFromJson } from '../../utils/looseValues.ts';
import { targetOf } from '../relay/GraphicsRelay.ts';
import { placementToString } from './placement.ts';

export type RowData = Record<string, unknown>;

const AUDIO_FILE = /\.(wav|mp3|aif|aiff|m4a|aac|flac|ogg|opus|wma)$/i;

/** A row with the keys of its data laid over, except that nothing hides its id: pages name the row by it. */
export function toPlaylistItem(row: RundownRow, data: RowData): PlaylistItem {
  const item = storedItem(row);
  // Spreading would take four times as long, and a rundown has a thousand rows.
  Object.assign(item, data);
  // Rows that somebody wrote by hand may have anything there.
  item.template = asText(item.template);
  item.renderTarget = (item.renderTarget && targetOf(asText(item.renderTarget).toLowerCase())) || 1;
  item.placement = placementToString(item.placement);
  item.id = row.item_id;
  return item;
}

/** A row as it stands in its columns. */
export function storedItem(row: RundownRow): PlaylistItem {
  return {
    itemId: row.id,
    template: row.template,
    placement: row.placement,
    renderTarget: row.render_target,
    duration: row.duration,
    fields: row.fields,
    poolId: row.pool_id,
    bucketId: row.bucket_id,
    data: row.data,
    id: row.item_id,
    position: row.position,
  } as PlaylistItem;
}

export function isAudioMediaRow(row: { data: unknown }): boolean {
  const data = recordFromJson(row.data);
  const type = asText(data.tricasterMediaType).trim().toLowerCase();
  if (type) return type === 'audio';
  return AUDIO_FILE.test(asText(data.tricasterPath || data.path).trim());
}
