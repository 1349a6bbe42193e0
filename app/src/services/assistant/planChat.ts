/*
 * Checks what a user sent and settles everything about a chat before it starts: settings, format,
 * rules and turns. The model is settled first, because it decides whether the provider thinks,
 * which together with JSON mode decides on the schema, and that in turn adds the strict rules. Two
 * versions of the request are prepared, a full one with history and a compact one without it, so
 * that generateBatch can switch without reading the input again.
 */
import type { Provider } from '../../../shared/assistant.ts';
import type { DesignerDocument } from '../../../shared/designer/document.ts';
import { refusal } from '../../utils/errors.ts';
import { isRecord, recordOf } from '../../utils/looseValues.ts';
import type { AiChatRequest, AiMessage } from './chat.ts';
import { contextOf, documentToTry, readSentDocument } from './documentContext.ts';
import { GROQ_VISION_MODEL, isGroq, isReasoning } from './endpoint.ts';
import { IMAGE_RULES, STRICT_RULES, SYSTEM } from './instructions.ts';
import { referenceImages } from './referenceImages.ts';
import { JSON_FORMAT, STRICT_FORMAT } from './responseSchema.ts';

const MOST_CHARACTERS = 8000;
const MOST_TURNS = 12;
const MOST_SELECTED = 100;
const MOST_CONTEXT_CHARACTERS = 500_000;
const COMPACT_NOTE =
  'Compact retry context: preserve all listed layers and IDs. Unlisted timeline details must remain unchanged.';

/** Everything that is known before the provider is asked. */
export interface ChatPlan {
  settings: Omit<AiChatRequest, 'messages' | 'response_format'>;
  format: object | undefined;
  /** Whether the answer keeps to a schema, in which styles are lists. */
  isStrict: boolean;
  system: AiMessage;
  turns: AiMessage[];
  /** Instead of all turns, for a provider that has no room for them. */
  compactTurn: AiMessage;
  /**
   * What batches are tried on; the provider gets the contexts made by contextOf instead.
   */
  document: DesignerDocument;
  selection: string[];
}

export function planChat(input: unknown, { endpoint, model: chosen, jsonMode }: Provider): ChatPlan {
  const { prompt, history, images, ...asked } = recordOf(input);
  if (typeof prompt !== 'string' || !prompt.trim() || prompt.length > MOST_CHARACTERS) {
    throw refusal(`Enter a prompt (maximum ${MOST_CHARACTERS} characters).`);
  }
  const document = readSentDocument(asked.document);
  const selection = readSelection(asked.selection, document.layers);
  if (!chosen) throw refusal('Configure an AI provider and model first.');
  const pictures = referenceImages(images);
  const context = contextOf(document, selection);
  // Measured as JSON text, the form in which the context is sent, and without the prompt, history
  // or pictures.
  if (JSON.stringify(context).length > MOST_CONTEXT_CHARACTERS) {
    throw refusal('Document is too complex for AI context.');
  }
  // Pictures overrule the chosen model at Groq. The vision model isn't among the reasoning ones,
  // so such a request is never strict and sets no reasoning effort.
  const model = pictures.length && isGroq(endpoint) ? GROQ_VISION_MODEL : chosen;
  const thinks = isReasoning(endpoint, model);
  const isStrict = thinks && jsonMode;
  // Rules that don't apply leave 0 or false in the list, which must go before the texts are
  // joined.
  const rules = [SYSTEM, pictures.length && IMAGE_RULES, isStrict && STRICT_RULES].filter(Boolean);
  const compact = { prompt, document: contextOf(document, selection, true), note: COMPACT_NOTE };
  return {
    settings: {
      model,
      ...(isGroq(endpoint) && { max_completion_tokens: 6144 }),
      ...(thinks && { reasoning_effort: 'low' }),
    },
    format: jsonMode ? (isStrict ? STRICT_FORMAT : JSON_FORMAT) : undefined,
    isStrict,
    system: { role: 'system', content: rules.join('\n') },
    turns: [...readHistory(history), requestTurn({ prompt, document: context }, pictures)],
    compactTurn: requestTurn(compact, pictures),
    document: documentToTry(document),
    selection,
  };
}

/**
 * An empty list passes, but a missing one is refused, as is any ID that no layer of the document
 * has.
 */
function readSelection(selection: unknown, layers: Record<string, unknown>[]): string[] {
  const isLayer = (id: unknown) => typeof id === 'string' && layers.some((layer) => layer.id === id);
  if (!Array.isArray(selection) || selection.length > MOST_SELECTED || !selection.every(isLayer)) {
    throw refusal('Invalid selection.');
  }
  return selection;
}

/**
 * Cuts first and filters afterwards, so older turns don't fill the gaps: with 15 turns, of which 2
 * among the last 12 are unusable, 10 remain. Copying just role and content keeps other properties
 * from reaching the provider.
 */
function readHistory(history: unknown): AiMessage[] {
  const latest = Array.isArray(history) ? history.slice(-MOST_TURNS) : [];
  return latest.filter(isTurn).map(({ role, content }) => ({ role, content }));
}

/**
 * Other roles are dropped, so a history can't bring a system message of its own.
 */
const isTurn = (turn: unknown): turn is AiMessage =>
  isRecord(turn) &&
  (turn.role === 'user' || turn.role === 'assistant') &&
  typeof turn.content === 'string' &&
  turn.content.length <= MOST_CHARACTERS;

function requestTurn(request: object, pictures: object[]): AiMessage {
  const text = JSON.stringify(request);
  return { role: 'user', content: pictures.length ? [{ type: 'text', text }, ...pictures] : text };
}
