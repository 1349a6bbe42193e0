/*
 * Builds the column values for a duplicate of a stored row, where usable values from the caller's
 * snapshot win over the stored ones. Its ids and its position are left to the caller.
 */
import type { NewRundownRow, RundownRow } from '../../repositories/rundown/PlaylistRepository.ts';
import { isNothing, numericReading, recordFromJson, recordOf } from '../../utils/looseValues.ts';
import { placementToString } from './placement.ts';

/**
 * The lookup is strict about types, so 1 and '1' both have to be listed; any other value keeps the
 * source's target.
 */
const OUTPUTS: unknown[] = ['1', '2', 'both', 1, 2];

/** A copy of a row; the controller's own picture of it may be ahead of what is stored. */
export function copyOf(
  source: RundownRow,
  sourceSnapshot: unknown,
): Omit<NewRundownRow, 'playlist_id' | 'item_id' | 'position'> {
  const snapshot = recordOf(sourceSnapshot);
  // Only a finite reading replaces the stored duration.
  const duration = numericReading(snapshot.duration);
  return {
    template: source.template,
    placement: placementToString(isNothing(snapshot.placement) ? source.placement : snapshot.placement),
    render_target: OUTPUTS.includes(snapshot.renderTarget) ? snapshot.renderTarget : source.render_target,
    duration: Number.isFinite(duration) ? duration : source.duration,
    fields: typeof snapshot.fields === 'string' ? snapshot.fields : source.fields,
    pool_id: source.pool_id,
    bucket_id: source.bucket_id,
    data: JSON.stringify({ ...recordFromJson(source.data), ...recordOf(snapshot.data) }),
  };
}
