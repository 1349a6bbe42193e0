import { blankLayer } from '../../../shared/designer/assistant/newLayers.ts';
import { apply } from '../../../shared/designer/assistant/ografAiOperations.ts';
import type { DesignerDocument } from '../../../shared/designer/document.ts';
import { messageOf } from '../../utils/errors.ts';

/** Many operations on many layers take up to a second. */
export const assistantTasks = {
  /** Why a batch can't be done to a document; empty when it can. */
  faultOf(document: DesignerDocument, batch: unknown, selection: string[]): string {
    try {
      apply(document, batch, selection, blankLayer);
      return '';
    } catch (error) {
      return messageOf(error) || 'Invalid operation batch';
    }
  },
};
