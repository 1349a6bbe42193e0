/*
 * Fills the gaps of an order with defaults and builds the command that puts its graphic on the
 * render page. Filming and encoding go by the result.
 */
import { isFilmedWhole } from '../../../shared/exports.ts';
import type { GraphicCommand } from '../../../shared/protocol.ts';
import { ServiceError } from '../../utils/errors.ts';
import type { ExportOrder } from './exportTypes.ts';

const DEFAULT_PLACEMENT = { x: 70, y: 70, origin: 'bottom-left' };

/** An order with everything in it. */
export interface ExportSettings {
  port: number;
  strangersHost: string | undefined;
  /** What puts the graphic on the render page. */
  payload: GraphicCommand;
  /** The earth draws each picture of its film itself, without transparency. */
  isEarth: boolean;
  /**
   * Milliseconds of the hold; the earth's film goes by the seconds in its own `exportInfo`
   * instead.
   */
  duration: number;
  fps: number;
  width: number;
  height: number;
  scale: number;
  folder: string;
  baseName: string | undefined;
}

export function settingsOf(order: ExportOrder): ExportSettings {
  const { port, strangersHost, template, duration = 5000, fps = 25, width = 1920, height = 1080, baseName } = order;
  if (!template) throw new ServiceError('template is required');
  // Missing gives 2. Below, 0 or what is no number becomes 1, and so does 0.5, while 3 stays 3:
  // pictures are not taken smaller than the film.
  const scale = Number(order.captureScale ?? 2);
  return {
    port,
    strangersHost,
    payload: payloadOf(order),
    isEarth: isFilmedWhole(template),
    duration,
    fps,
    width,
    height,
    scale: Math.max(scale || 1, 1),
    folder: order.outputDir || order.exportsFolder,
    baseName,
  };
}

function payloadOf({
  template,
  placement = DEFAULT_PLACEMENT,
  fields,
  templateDescriptor,
}: ExportOrder): GraphicCommand {
  const descriptor = templateDescriptor?.format === 'ograf-v1' ? templateDescriptor : undefined;
  // Later keys win: `fields` can replace the three above it, and an OGraf v1 descriptor replaces
  // one in `fields`.
  return {
    itemId: `rec_${Date.now()}`,
    template,
    placement,
    ...fields,
    ...(descriptor && { templateDescriptor: descriptor }),
    ...(descriptor?.position?.mode === 'instance-transform' && { instanceTransform: { ...placement } }),
  };
}
