/*
 * Turns a requested visual layout into the boxes, sources and background of an ATEM SuperSource.
 * buildAtemLayoutPlan checks the request and the switcher first, then lets normalize work out the
 * geometry, and converts each area into the switcher's units. It sends nothing itself: the result
 * is a plan, and whatever prevents it is thrown as a message.
 */
import type { AtemCapabilities, AtemLayoutOutput, Destination } from '../../../shared/switchers.ts';
import { type LayoutArea, layouts, normalize, type VisualLayoutModel } from '../../../shared/visualLayouts.ts';

/** A box of a SuperSource in the switcher's own units. */
export interface SuperSourceBox {
  enabled: true;
  source: number;
  /**
   * Counted from the middle of the picture: 0 is the centre, and 1600 the right edge.
   */
  x: number;
  /**
   * Counted upwards from the middle, so 900 is the top edge, although the layout measures
   * downwards.
   */
  y: number;
  /**
   * In thousandths: 1000 is full size.
   */
  size: number;
  cropped: boolean;
  cropLeft: number;
  cropRight: number;
  cropTop: number;
  cropBottom: number;
}

export interface AtemLayoutPlan {
  layout: string;
  destination: Destination;
  output: AtemLayoutOutput;
  /** The first one lies in front. */
  boxes: SuperSourceBox[];
  background: number;
}

/** How far apart the two scales of a source may be before a switcher that scales evenly shows another picture. */
const TOLERANCE = 1e-8;

/** Plans a requested layout for a SuperSource; throws what the operator has to know. */
export function buildAtemLayoutPlan(
  request: Record<string, unknown>,
  capabilities: AtemCapabilities,
  output: AtemLayoutOutput | undefined,
): AtemLayoutPlan {
  const { supported, reason } = capabilities.layoutSupport;
  if (!supported) throw new Error(reason || 'This ATEM does not support SuperSource layouts');
  if (!layouts.some(({ id }) => id === request.layout)) throw new Error('Unknown visual layout');
  const { destination } = request;
  if (destination !== 'preview' && destination !== 'program') throw new Error('Choose Preview or Program');
  const model = normalize(request);
  assertAvailable(model, capabilities);
  const { areas, resolution } = model.geometry;
  // The areas run from back to front, the boxes from front to back, hence the reversal.
  const boxes = areas.toReversed().map((area) => boxOf(area, model.sources, resolution));
  // Can be checked only now, because the layout decides how many boxes are needed.
  if (!output || output.boxCount < boxes.length) throw new Error('No suitable SuperSource output is available');
  return { layout: model.layout, destination, output, boxes, background: Number(model.background) };
}

function assertAvailable(
  { sources, background, sourceLabels }: VisualLayoutModel,
  { layoutSources }: AtemCapabilities,
): void {
  // The background is checked in the same loop as the sources but against a flag of its own, since
  // a source may be allowed in one place and not in the other.
  for (const [key, id] of Object.entries({ ...sources, background })) {
    const source = layoutSources.find((one) => one.id === id);
    if (key === 'background' ? source?.backgroundAvailable : source?.boxAvailable) continue;
    throw new Error(`${sourceLabels[key] || id || key} — unavailable for this ATEM layout`);
  }
}

/**
 * In a picture of 1920 by 1080, an area centred at 480, 270 with scale 0.5 gets x = (0.25 - 0.5) *
 * 3200 = -800, y = (0.5 - 0.25) * 1800 = 450 and size 500. Crops are shares of the source: 0.1
 * from the left gives 3200, 0.1 from the top 1800.
 */
function boxOf(
  { id, centerX, centerY, scaleX, scaleY, crop }: LayoutArea,
  { input1, input2 }: VisualLayoutModel['sources'],
  { width, height }: VisualLayoutModel['geometry']['resolution'],
): SuperSourceBox {
  // A box has a single size for both directions, so unequal scales cannot be shown. The tolerance
  // lets rounding errors of the division pass.
  if (Math.abs(scaleX - scaleY) > TOLERANCE) throw new Error('ATEM SuperSource requires uniform source scale');
  return {
    enabled: true,
    source: Number(id === 'area1' ? input1 : input2),
    x: Math.round((centerX / width - 0.5) * 3200),
    y: Math.round((0.5 - centerY / height) * 1800),
    size: Math.round(scaleX * 1000),
    cropped: Object.values(crop).some((side) => side > 0),
    cropLeft: Math.round(crop.left * 32_000),
    cropRight: Math.round(crop.right * 32_000),
    cropTop: Math.round(crop.top * 18_000),
    cropBottom: Math.round(crop.bottom * 18_000),
  };
}
