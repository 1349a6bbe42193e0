import type { ExportOrder, ExportProgress } from './exportTypes.ts';

/** Makes the film of a graphic and gives its path. */
export async function exportGraphic(
  _order: ExportOrder,
  _signal: AbortSignal,
  report: (progress: ExportProgress) => void,
): Promise<string> {
  report({ percent: 1, phase: 'preparing', detail: 'Starting isolated renderer', frame: 0 });
  throw new Error('Graphics can not be exported yet');
}
