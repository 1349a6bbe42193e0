/*
 * Describes the fields of every command in one table, from which both the runtime check and the
 * TypeScript types are drawn. A field added here therefore changes what a batch may contain and
 * what the function carrying out that command receives. The limits on a batch stand beside it.
 */
import { type Filled, ids, listOf, number, object, oneOf, optional, style, text } from './fields.ts';

const LABEL =
  'Optional category name only. Never repeat the percentage here; use null when no category name was requested.';

/** Everything that the assistant can do to a document. */
export const COMMANDS = {
  create: {
    id: text,
    layerType: oneOf('rect', 'ellipse', 'text'),
    name: text,
    text: optional(text),
    fieldName: optional(text),
    style,
  },
  update: {
    id: text,
    style: optional(style),
    text: optional(text),
    name: optional(text),
    fieldName: optional(text),
  },
  move: { ids, dx: number, dy: number },
  group: { id: text, name: text, ids },
  order: { ids },
  animate: {
    id: text,
    phase: oneOf('intro', 'outro'),
    kind: oneOf('slide', 'fade', 'scale'),
    direction: optional(oneOf('left', 'right', 'up', 'down')),
    duration: number,
    delay: optional(number),
    distance: optional(number),
    fromScale: optional(number),
  },
  tween: {
    id: text,
    phase: oneOf('intro', 'hold', 'outro'),
    frames: listOf(object({ time: number, style })),
    easing: optional(oneOf('smooth', 'linear', 'easeIn', 'easeOut', 'easeInOut')),
  },
  barChart: {
    id: text,
    bars: listOf(object({ value: number, color: text, label: optional(text, LABEL) })),
    layout: optional(
      object({
        x: number,
        y: number,
        width: number,
        height: number,
        gap: number,
        fontSize: number,
        labelHeight: number,
      }),
    ),
    textColor: optional(text),
  },
} as const;

export type CommandName = keyof typeof COMMANDS;
export type Command<Name extends CommandName> = Filled<(typeof COMMANDS)[Name]>;
/**
 * Builds one object type per command and joins them into a union told apart by type, so a switch
 * on type narrows to the fields of that command.
 */
export type AiOperation = { [Name in CommandName]: { type: Name } & Command<Name> }[CommandName];

/** What the assistant answers: its words, and what they mean for the document. */
export interface AiOperationBatch {
  /** One or two short sentences; a question when there is nothing to do yet. */
  summary: string;
  /**
   * Done in order, each on the result of the one before, so a later operation may address a layer
   * that an earlier one made.
   */
  operations: AiOperation[];
}

/**
 * Checked before anything is drawn.
 */
export const MOST_OPERATIONS = 100;
/**
 * Counted as layers gained once the whole batch has run, so a chart counts with all its layers,
 * not as one operation.
 */
export const MOST_NEW_LAYERS = 30;
