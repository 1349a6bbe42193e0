/*
 * Changes the words of a text layer and ties them to a data field, or unties them. An absent value
 * leaves its part as it is, while an empty one counts as a value. The text is set first and the
 * field on top of it; a refused field name throws, so the caller gets neither change.
 */
import { withChanged } from '../arrange.ts';
import { type DesignerDocument, type DesignerLayer, isFieldName } from '../document.ts';
import type { Command } from './commands.ts';

/**
 * Trimmed before it is cut, so that leading blanks don't use up the 80 characters; a blank name
 * becomes "Layer".
 */
export const nameFrom = (name: string) => name.trim().slice(0, 80) || 'Layer';

export const withLayer = (document: DesignerDocument, id: string, values: Partial<DesignerLayer>) =>
  withChanged(document, [id], (layer) => ({ ...layer, ...values }));

const RESERVED = ['constructor', 'prototype'];

/** The text of a layer, and the field that it is in the graphic; no name makes it a fixed text. */
export function withWords(
  document: DesignerDocument,
  { id, type }: DesignerLayer,
  { text, fieldName }: Pick<Command<'update'>, 'text' | 'fieldName'>,
): DesignerDocument {
  // Empty values pass for other layers, and the line after next but one returns before any field
  // is set on them.
  if (type !== 'text' && (text || fieldName))
    throw new Error(`"${id}" is no text layer: text needs a layer of its own`);
  const worded = text === undefined ? document : withLayer(document, id, { content: text.slice(0, 5000) });
  if (fieldName === undefined || type !== 'text') return worded;
  if (!fieldName) return withLayer(worded, id, { editableField: false, fieldName });
  // `isFieldName` accepts both reserved words, as they are made of plain letters, so they need a
  // check of their own.
  if (!isFieldName(fieldName) || RESERVED.includes(fieldName)) {
    throw new Error(`"${fieldName}" can't be a fieldName: take another one of letters, digits and _`);
  }
  // Only editable layers occupy a name, and a layer may keep its own.
  const isTaken = worded.layers.some(
    (other) => other.id !== id && other.editableField && other.fieldName === fieldName,
  );
  if (isTaken) throw new Error(`The fieldName "${fieldName}" is taken`);
  return withLayer(worded, id, { editableField: true, fieldName });
}
