/*
 * Checks a batch of operations and carries it out on a document. The shape of the whole batch is
 * checked first; then the operations run in order, each on the document left by the one before,
 * with its targets checked just beforehand. Any fault throws, and as the steps hand on new
 * documents instead of altering the given one, the caller still has the old state.
 */
import { isRecord } from '../../looseValues.ts';
import type { DesignerDocument } from '../document.ts';
import { grouped, moved, ordered, updated } from './changes.ts';
import {
  type AiOperation,
  type AiOperationBatch,
  COMMANDS,
  type CommandName,
  MOST_NEW_LAYERS,
  MOST_OPERATIONS,
} from './commands.ts';
import { faultOfFields } from './fields.ts';
import { animated, tweened } from './movement.ts';
import { created, type LayerFactory, withChart } from './newLayers.ts';
import { checkTargets, layerIn } from './targets.ts';

/**
 * The document with everything done that the batch says. A batch that breaks a rule changes nothing: the error names the
 * first problem, in words that help whoever wrote the batch.
 */
export function apply(
  document: DesignerDocument,
  batch: unknown,
  selection: readonly string[],
  factory: LayerFactory,
): DesignerDocument {
  const { operations } = readBatch(batch);
  const after = operations.reduce((drawn, operation, i) => {
    try {
      // Needs the document as drawn so far: an id made by an earlier operation is then known as a
      // target, and taken for a new layer.
      checkTargets(drawn, operation, selection);
      return perform(drawn, operation, factory);
    } catch (error) {
      // Adds the position, counted from 1, and the type; the first error is kept as the cause.
      throw new Error(`Operation ${i + 1} (${operation.type}): ${(error as Error).message}`, { cause: error });
    }
  }, document);
  // Known only at the end, as one chart can add many layers.
  const added = after.layers.length - document.layers.length;
  if (added > MOST_NEW_LAYERS) throw new Error(`${added} new layers: the most are ${MOST_NEW_LAYERS}`);
  return after;
}

function readBatch(batch: unknown): AiOperationBatch {
  if (!isRecord(batch) || typeof batch.summary !== 'string' || !Array.isArray(batch.operations)) {
    throw new Error('The answer must be an object with the string summary and the list operations');
  }
  const { summary, operations } = batch;
  // Comes before the loop, so an overlong list is refused without looking at its items.
  if (operations.length > MOST_OPERATIONS) throw new Error(`The most operations are ${MOST_OPERATIONS}`);
  operations.forEach((operation, i) => {
    const fault = faultOfOperation(operation);
    if (fault) throw new Error(`Operation ${i + 1} ${fault}`);
  });
  return { summary, operations };
}

function faultOfOperation(operation: unknown): string {
  if (!isRecord(operation)) return 'must be an object';
  // The type is taken out because faultOfFields refuses every name that the command's table
  // doesn't list.
  const { type, ...fields } = operation;
  if (typeof type !== 'string' || !Object.hasOwn(COMMANDS, type)) {
    return `has the type ${JSON.stringify(type)}, which must be one of ${Object.keys(COMMANDS).join(', ')}`;
  }
  const fault = faultOfFields(fields, COMMANDS[type as CommandName]);
  // An empty fault is returned as it is and means that the operation is well formed.
  return fault && `(${type}): ${fault}`;
}

/**
 * Narrowing by type gives each function the fields of its own command. Animate and tween take the
 * layer itself, so it is looked up here in the current document.
 */
function perform(document: DesignerDocument, operation: AiOperation, factory: LayerFactory): DesignerDocument {
  switch (operation.type) {
    case 'create':
      return created(document, operation, factory);
    case 'update':
      return updated(document, operation);
    case 'move':
      return moved(document, operation.ids, operation);
    case 'group':
      return grouped(document, operation);
    case 'order':
      return ordered(document, operation);
    case 'animate':
      return animated(document, layerIn(document, operation.id), operation);
    case 'tween':
      return tweened(document, layerIn(document, operation.id), operation);
    case 'barChart':
      return withChart(document, operation, factory);
  }
}
