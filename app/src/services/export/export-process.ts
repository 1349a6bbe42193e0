/*
 * Receives an order from the parent process, has `exportGraphic` make the film and posts its
 * progress, then the written file or the refusal. A cancel only trips the abort signal which the
 * run was given, so the run itself still reports how it ended.
 */
import { constants, setPriority } from 'node:os';
import { openParentChannel } from '../../ndi/helperChannel.ts';
import { toldOf } from '../../utils/errors.ts';
import { exportGraphic } from './exportGraphic.ts';
import type { ExportOrder, ExportReport, OrderMessage } from './exportTypes.ts';

// Makes one film and ends. All that it starts gives way to everything else on this computer, as it does itself.
setPriority(constants.priority.PRIORITY_LOW);

const cancel = new AbortController();
const parent = openParentChannel<OrderMessage, ExportReport>(
  { uncaught: 'EXPORT_UNCAUGHT', rejection: 'EXPORT_REJECTION' },
  (message) => {
    if (message.type === 'cancel') cancel.abort();
    else void run(message.order);
  },
);

async function run(order: ExportOrder): Promise<void> {
  try {
    const report = (progress: Extract<ExportReport, { type: 'progress' }>['progress']) =>
      parent.post({ type: 'progress', progress });
    parent.post({ type: 'written', file: await exportGraphic(order, cancel.signal, report) });
  } catch (error) {
    // Only the name and a text cross over: `AbortError` as name lets a cancel be told from a
    // failure.
    parent.post({ type: 'refused', name: (error as Error).name, message: toldOf(error) });
  }
  parent.exitSoon(0);
}
