/*
 * Asks a provider for a batch of operations, has a worker check each answer against the document,
 * and tells the provider what was wrong until an answer fits or the tries run out. The chat keeps
 * its turns and two fallback flags across tries, so a remedy found in one try stays in force for
 * the later ones. Answers that don't fit lead to another try and finally to a question for the
 * user. Overlong or truncated answers, and refusals that no remedy helps against, end the run with
 * an error instead.
 */
import { ATTEMPTS } from '../../../shared/assistant.ts';
import type { AiOperationBatch } from '../../../shared/designer/assistant/commands.ts';
import { TaskThread } from '../../platform/TaskThread.ts';
import { refusal } from '../../utils/errors.ts';
import { parseForeignJson } from '../../utils/looseValues.ts';
import type { assistantTasks } from './assistantTasks.ts';
import type { AiAnswer, AiChatRequest, AiMessage } from './chat.ts';
import type { ChatPlan } from './planChat.ts';
import { AiProblem, problem } from './problems.ts';
import { JSON_FORMAT, unpackStructured } from './responseSchema.ts';

const MOST_ANSWER_CHARACTERS = 128_000;
/**
 * An answer may be four times as long as this; only its beginning goes back to the provider with
 * the fault.
 */
const MOST_REPEATED_CHARACTERS = 32_000;
const MOST_FAULT_CHARACTERS = 1000;
const CORRECT_IT =
  'Correct the complete JSON operation batch. Use valid in-range numeric values without units. Preserve the user intent and existing IDs. Make a sensible assumption when clear; otherwise return operations:[] and ask one concise specific question in summary.';

const trials = new TaskThread<typeof assistantTasks>(new URL('./assistant-worker.ts', import.meta.url), {
  name: 'assistant',
});

interface Provider {
  ask(payload: AiChatRequest): Promise<AiAnswer>;
  /** Without a time, as long as lies between two tries. */
  pause(ms?: number): Promise<void>;
  endCooldown(): void;
  succeed(): void;
  signal: AbortSignal | undefined;
}

/** Asks until an answer fits the document; after the last try its user is asked instead. */
export async function generateBatch(plan: ChatPlan, provider: Provider): Promise<AiOperationBatch> {
  const chat = createChat(plan, provider);
  let fault = '';
  for (let attempt = 1; attempt <= ATTEMPTS; attempt++) {
    if (attempt > 1) await provider.pause();
    const text = textOf(await chat.ask(attempt > 1));
    const answer = parseForeignJson(text);
    // Decided by the plan, not by the format last sent: the system message keeps its strict rules
    // even after the chat has fallen back to plain JSON.
    const batch = plan.isStrict ? unpackStructured(answer) : answer;
    const found = await trials.ask('faultOf', plan.document, batch, plan.selection);
    // An empty fault means that the batch fits.
    fault = found.slice(0, MOST_FAULT_CHARACTERS);
    if (!fault) {
      provider.succeed();
      return batch as AiOperationBatch;
    }
    // The check in the worker takes time, so an abort meanwhile ends the run here, before another
    // try or the closing question.
    provider.signal?.throwIfAborted();
    chat.tellFault(text, fault);
  }
  return { summary: questionAfter(fault), operations: [] };
}

/** What is said so far, and how a provider that refuses it is asked once more in another way. */
function createChat({ settings, format, isStrict, system, compactTurn, ...plan }: ChatPlan, provider: Provider) {
  let turns = plan.turns;
  let isCompact = false;
  let isCompatible = false;

  const send = () => {
    const response_format = isCompatible ? JSON_FORMAT : format;
    return provider.ask({ ...settings, messages: [system, ...turns], ...(response_format && { response_format }) });
  };

  /** Does what helps against a refusal; false when nothing does. */
  async function remedy(refused: AiProblem, isRepair: boolean): Promise<boolean> {
    // The compact turn replaces everything, earlier feedback included. The flag allows this only
    // once per run, since a second refusal would get the same text again.
    if (refused.code === 'context_too_large' && !isCompact) {
      isCompact = true;
      // A strict plan gives up its schema along with the long context.
      isCompatible ||= isStrict;
      turns = [compactTurn];
      await provider.pause();
      return true;
    }
    if (refused.code === 'structured_output_failed' && isStrict && !isCompatible) {
      isCompatible = true;
      await provider.pause();
      return true;
    }
    // Only a repair waits out a rate limit; on the first try the refusal goes straight to the
    // caller. A wait of 20 seconds becomes 20,100 ms.
    if (refused.code !== 'rate_limited' || !isRepair || !refused.retryAfter) return false;
    await provider.pause(refused.retryAfter * 1000 + 100);
    provider.endCooldown();
    return true;
  }

  return {
    async ask(isRepair: boolean): Promise<AiAnswer> {
      try {
        return await send();
      } catch (error) {
        // The second send lies outside the try block, so its failure is thrown on and one ask
        // sends at most twice.
        if (error instanceof AiProblem && (await remedy(error, isRepair))) return send();
        throw error;
      }
    },
    tellFault(answer: string, error: string): void {
      const feedback = { type: 'torva_validation_feedback', error, instruction: CORRECT_IT };
      const repair: AiMessage[] = [
        { role: 'assistant', content: answer.slice(0, MOST_REPEATED_CHARACTERS) },
        { role: 'user', content: JSON.stringify(feedback) },
      ];
      // Builds a new list, because the first one belongs to the plan.
      turns = [...turns, ...repair];
    },
  };
}

function textOf({ content, finishReason }: AiAnswer): string {
  if (typeof content !== 'string' || content.length > MOST_ANSWER_CHARACTERS) {
    throw refusal('Provider did not return a JSON operation batch.');
  }
  if (finishReason !== 'length') return content;
  const advice = 'This request is valid; try again or select the advanced model. Your document is unchanged.';
  const message = `The AI provider stopped before completing the graphics response. ${advice}`;
  throw problem(message, 'response_truncated', 'model');
}

/**
 * The first match wins: a fault that names both a layer and its width asks for the size.
 */
function questionAfter(fault: string): string {
  if (/width|height|size/i.test(fault)) {
    return 'I could not safely infer the intended size. What width and height should I use?';
  }
  if (/identifier|target|layer|outside selection/i.test(fault)) {
    return 'I could not safely identify the intended layer. Which layer should I change?';
  }
  if (/time|duration|frame|region/i.test(fault)) {
    return 'I could not safely infer the intended timing. What duration should I use?';
  }
  return 'I could not safely infer a valid value for that change. Which value should I use?';
}
