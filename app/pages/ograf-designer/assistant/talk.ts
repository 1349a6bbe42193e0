import { LONGEST_WORK_MS } from '../../../shared/assistant.ts';
import type { AiOperationBatch } from '../../../shared/designer/assistant/commands.ts';
import { blankLayer } from '../../../shared/designer/assistant/newLayers.ts';
import { apply } from '../../../shared/designer/assistant/ografAiOperations.ts';
import type { DesignerDocument } from '../../../shared/designer/document.ts';
import { textOn } from '../../../shared/designer/plateChoice.ts';
import { request } from '../../shared/api.ts';
import { slowly } from '../../shared/slowly.ts';
import { createStore } from '../../shared/store.ts';
import { board, change } from '../drawing/state/board.ts';
import { sceneOf } from '../drawing/state/scene.ts';
import { openProvider, type Problem, problemOf, provider, waitFor } from './provider.ts';

export interface Wish {
  words: string;
  /** Data addresses of what is to be looked at. */
  pictures: readonly string[];
}

export interface Turn {
  wish: Wish;
  /** Empty while there is none. */
  answer: string;
  /** How many steps it took. */
  steps: number;
  /** The layers that it changed, and the drawing as it was afterwards. */
  changed: readonly { id: string; isNew: boolean }[];
  after: DesignerDocument | null;
  problem: Problem | null;
}

interface Talk {
  turns: readonly Turn[];
  /** What is being typed. */
  draft: Wish;
  /** Since when the assistant works; null while it doesn't. */
  askedAt: number | null;
}

export const MOST_PICTURES = 3;
const NOTHING: Wish = { words: '', pictures: [] };

export const talk = createStore<Talk>({ turns: [], draft: NOTHING, askedAt: null });
let asking: AbortController | undefined;

/** Another drawing is another talk. */
export function beginTalk(): void {
  asking?.abort();
  asking = undefined;
  talk.set({ turns: [], draft: NOTHING, askedAt: null });
}

export const write = (wish: Partial<Wish>) => talk.set({ draft: { ...talk.get().draft, ...wish } });

export async function send(): Promise<void> {
  const { draft: wish, askedAt } = talk.get();
  if (!wish.words.trim() || askedAt || provider.get().waitsUntil > Date.now()) return;
  provider.set({ success: '' });
  // What failed before is said again, and has its place in the talk once.
  const turns = talk.get().turns.filter(({ problem }) => !problem);
  const turn: Turn = { wish, answer: '', steps: 0, changed: [], after: null, problem: null };
  talk.set({ turns: [...turns, turn], draft: NOTHING, askedAt: Date.now() });
  asking = new AbortController();
  const { signal } = asking;
  const result = await answerTo(questionFrom(turns, wish), signal);
  if (signal.aborted) return;
  talk.set({ turns: [...turns, { ...turn, ...result() }], askedAt: null });
  const { problem } = talk.get().turns.at(-1)!;
  if (!problem) return;
  keepWords(wish);
  if (problem.retryAfter) waitFor(problem.retryAfter);
  if (['key', 'model', 'connection'].includes(problem.action ?? '')) openProvider(problem);
}

/** What becomes of a question, once it is sure that somebody still wants to know. */
async function answerTo(question: Question, signal: AbortSignal): Promise<() => Partial<Turn>> {
  const ask = () =>
    request<AiOperationBatch>('/api/ograf-ai/generate', { body: question, timeout: LONGEST_WORK_MS, signal });
  try {
    const batch = await slowly(ask);
    return () => take(batch, question.selection);
  } catch (error) {
    return () => ({ problem: problemOf(error) });
  }
}

export function stop(): void {
  asking?.abort();
  const { turns } = talk.get();
  talk.set({ turns: turns.slice(0, -1), askedAt: null });
  keepWords(turns.at(-1)!.wish);
}

/** Unless something else was typed meanwhile. */
function keepWords(wish: Wish): void {
  if (!talk.get().draft.words) talk.set({ draft: wish });
}

type Question = ReturnType<typeof questionFrom>;

function questionFrom(turns: readonly Turn[], { words, pictures }: Wish) {
  const { document, selected } = board.get();
  return {
    prompt: words,
    document: withoutPictures(document),
    selection: selected,
    history: turns.flatMap(({ wish, answer }) => [
      { role: 'user', content: wish.words },
      { role: 'assistant', content: answer },
    ]),
    ...(pictures.length && { images: pictures.map((dataUrl) => ({ dataUrl })) }),
  };
}

/** What it takes to talk about a drawing, with plates where their texts have them. */
function withoutPictures(document: DesignerDocument): object {
  const scene = sceneOf(document);
  const layers = scene.layers.map((layer) => {
    const { timeline, imageSrc, states, ...rest } = layer;
    const hold = textOn(document, layer) ? scene.stateAt(layer, document.durations.start) : states.hold;
    return { ...rest, states: { ...states, hold } };
  });
  return { ...document, layers };
}

/** Does what the assistant says, as one step to undo. */
function take(batch: AiOperationBatch, selection: readonly string[]): Partial<Turn> {
  const { summary: answer, operations } = batch;
  if (!operations.length) return { answer };
  const before = board.get().document;
  const after = applied(before, batch, selection);
  if (!after) return { answer: 'The drawing has changed meanwhile, and this doesn’t fit it any more. Ask once more.' };
  const touched = operations.flatMap((operation) =>
    operation.type === 'order' ? [] : 'ids' in operation ? operation.ids : [operation.id],
  );
  const isNew = (id: string) => !before.layers.some((layer) => layer.id === id);
  const changed = after.layers.filter(({ id }) => touched.includes(id) || isNew(id)).toReversed();
  change(() => after);
  show(
    after,
    changed.map(({ id }) => id),
  );
  return { answer, after, steps: operations.length, changed: changed.map(({ id }) => ({ id, isNew: isNew(id) })) };
}

function applied(document: DesignerDocument, batch: AiOperationBatch, selection: readonly string[]) {
  try {
    return apply(document, batch, selection, blankLayer);
  } catch {
    return null;
  }
}

/** Outlines what has changed, at a time at which it is there. */
function show({ durations }: DesignerDocument, lit: readonly string[]): void {
  const { time } = board.get();
  const { start, hold } = durations;
  const isThere = time >= start && time <= start + hold;
  board.set({ lit, isPlaying: false, ...(!isThere && { time: start }) });
  window.addEventListener('pointerdown', () => board.set({ lit: [] }), { once: true, capture: true });
}
