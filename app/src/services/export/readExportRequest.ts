/*
 * Turns a request of unknown values into the settings of a film. A value of the wrong kind is
 * replaced without a word, while a number out of range is refused, so nobody gets a film much
 * shorter or slower than he asked for.
 */
import { type ExportRequest, longestHold, MOST_FPS } from '../../../shared/exports.ts';
import type { Placement } from '../../../shared/graphicPage.ts';
import { refusal } from '../../utils/errors.ts';
import { asText, isRecord, recordOf } from '../../utils/looseValues.ts';
import type { ExportOptions } from './exportTypes.ts';

const USUAL: Placement = { x: 70, y: 70, origin: 'bottom-left' };

type Film = Required<Pick<ExportOptions, 'template' | 'fields' | 'placement' | 'duration' | 'fps'>>;

/** What a request says of the film. What it leaves out, or says in another way, is as usual. */
export function readExportRequest(request: { [Key in keyof ExportRequest]?: unknown }): Film {
  const { template, fields, placement } = request;
  const duration = numberOr(5000, request.duration);
  const fps = numberOr(25, request.fps);
  // Asked this way round, NaN is refused as well. The rate comes first because the longest
  // duration depends on it.
  if (!(fps >= 1 && fps <= MOST_FPS)) throw refusal(`A film has 1 to ${MOST_FPS} frames a second`);
  const most = longestHold(fps);
  if (!(duration >= 0 && duration <= most * 1000)) {
    throw refusal(`At ${fps} frames a second a graphic can be held for up to ${most} seconds`);
  }
  return { template: asText(template), fields: recordOf(fields), placement: placementFrom(placement), duration, fps };
}

const numberOr = (usual: number, value: unknown) => (typeof value === 'number' ? value : usual);

function placementFrom(given: unknown): Placement {
  if (isRecord(given)) return given as unknown as Placement;
  if (typeof given !== 'string' || !given.trim()) return USUAL;
  // "120,abc" gives x 120, y 70 and the usual origin.
  const [x, y, origin] = given.split(',');
  return { x: pixelsFrom(x), y: pixelsFrom(y), origin: origin?.trim() || USUAL.origin };
}

/**
 * A missing part becomes a word that is no number and so ends at 70, which is the usual value of x
 * and y alike.
 */
const pixelsFrom = (text = 'none') => (Number.isFinite(Number(text)) ? Number(text) : USUAL.x);
