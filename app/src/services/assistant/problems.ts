/*
 * Turns a provider's failed response into an AiProblem with a code, a message for the user, an
 * action to offer and perhaps a wait. The kinds of failure are tried in a fixed order, and each
 * helper returns null to pass the response on to the next. The codes also steer generateBatch,
 * which has remedies for context_too_large, structured_output_failed and rate_limited. The
 * provider's own words are only matched against patterns and don't enter any message.
 */
import type { AiAction } from '../../../shared/assistant.ts';
import { ServiceError } from '../../utils/errors.ts';
import { asText, recordOf } from '../../utils/looseValues.ts';
import { readJson } from './readJson.ts';

/** A failure that its user can do something about. */
export class AiProblem extends ServiceError {
  /**
   * Only rate_limited becomes a 429; an exhausted quota is a 400, whatever status the provider
   * sent. The wait is in seconds, and 0 means that none is known.
   */
  constructor(
    message: string,
    override readonly code: string,
    readonly action: AiAction,
    override readonly retryAfter = 0,
  ) {
    super(message, { statusCode: code === 'rate_limited' ? 429 : 400 });
    this.name = 'AiProblem';
  }
}

export const problem = (...about: ConstructorParameters<typeof AiProblem>) => new AiProblem(...about);

const MOST_ERROR_BYTES = 16_384;
const MOST_MESSAGE_CHARACTERS = 8000;
const LONGEST_WAIT_S = 3600;
const USUAL_WAIT_S = 20;
const UNCHANGED = 'Your document is unchanged.';

const SPENDING_LIMITS = ['organization_spend_limit_exceeded', 'project_spend_limit_exceeded'];
const USAGE_LIMIT = 'organization_usage_limit_exceeded';
const NO_CREDIT = ['insufficient_quota', 'billing_hard_limit_reached', 'billing_not_active', 'credits_exhausted'];

/** What a provider says about a failure. It may repeat the document or a key, so nobody is told or shown it. */
interface Details {
  code: string;
  type: string;
  message: string;
}

/** `now` is for providers that name the time until which one waits. */
export async function providerProblem(response: Response, now: number): Promise<AiProblem> {
  const { status } = response;
  const details = await detailsOf(response);
  return (
    quotaProblem(details) ??
    (status === 429 || status === 503
      ? waitProblem(status, secondsOf(response.headers.get('Retry-After'), now))
      : null) ??
    accessProblem(status, details) ??
    ([400, 413, 422].includes(status) ? requestProblem(status, details) : null) ??
    problem(
      `The AI provider could not respond (HTTP ${status}). Check the connection and model under Advanced.`,
      'provider_error',
      'connection',
    )
  );
}

/**
 * A body that can't be read or exceeds the limit counts as null instead of failing, so that the
 * status can still decide. The message is cut because several patterns search it.
 */
async function detailsOf(response: Response): Promise<Details> {
  const answer = await readJson(response, MOST_ERROR_BYTES).catch(() => null);
  const { code, type, message } = recordOf(recordOf(answer).error);
  const words = typeof message === 'string' ? message.slice(0, MOST_MESSAGE_CHARACTERS) : '';
  return { code: asText(code), type: asText(type), message: words };
}

function quotaProblem({ code, type }: Details): AiProblem | null {
  const exceeded = (message: string, action: AiAction) => problem(message, 'quota_exceeded', action);
  if (SPENDING_LIMITS.includes(code)) {
    const advice = 'Adjust the provider limit before trying again.';
    return exceeded(`Your AI account has reached its spending limit. ${advice}`, 'limits');
  }
  if (code === USAGE_LIMIT) {
    const advice = 'Request a higher limit from the provider.';
    return exceeded(`Your AI account has reached its usage limit. ${advice}`, 'limits');
  }
  // The type alone is enough here, even with an unknown code.
  if (!NO_CREDIT.includes(code) && type !== 'insufficient_quota') return null;
  const advice = 'Check billing and limits with the provider. A new key will not restore an exhausted quota.';
  return exceeded(`Your AI account has no API credit or has reached its quota. ${advice}`, 'billing');
}

function waitProblem(status: number, seconds: number): AiProblem {
  const state = status === 429 ? 'rate limiting requests' : 'overloaded';
  const message = `The AI provider is temporarily ${state}. Wait ${seconds} seconds and try again.`;
  return problem(message, 'rate_limited', 'retry', seconds);
}

/**
 * Takes both forms of Retry-After, a number of seconds or a date, and gives whole seconds from 1
 * to 3600. "2.3" gives 3, "0" gives 1, "99999" gives 3600, and a date 90 seconds after `now` gives
 * 90. A missing header parses to NaN and so gives 20.
 */
function secondsOf(retryAfter: string | null, now: number): number {
  const given = retryAfter?.trim() ?? '';
  const isNumber = /^\d+(?:\.\d+)?$/.test(given);
  const seconds = isNumber ? Number(given) : (Date.parse(given) - now) / 1000;
  const wait = Number.isFinite(seconds) ? seconds : USUAL_WAIT_S;
  return Math.ceil(Math.min(LONGEST_WAIT_S, Math.max(1, wait)));
}

/**
 * A 401 outranks every code. After that model_not_found counts under any status, so a 403 with
 * this code advises another model rather than another key.
 */
function accessProblem(status: number, { code }: Details): AiProblem | null {
  if (status === 401) {
    const message = 'The API key was rejected. Enter a valid key and click Connect and test.';
    return problem(message, 'invalid_key', 'key');
  }
  if (status === 404 || code === 'model_not_found') {
    const message = 'The selected AI model is unavailable for your account. Choose another model under Advanced.';
    return problem(message, 'model_unavailable', 'model');
  }
  if (status !== 403) return null;
  const message = 'Your AI account lacks permission. Check key permissions and model access.';
  return problem(message, 'permission_denied', 'key');
}

/**
 * The gaps allow for words in between: "request body too large" matches as well.
 */
const TOO_LARGE = /context.{0,30}(?:length|window)|too many tokens|maximum context|request.{0,20}too large/i;
const BADLY_FORMATTED =
  /failed to generate json|generated json|json.{0,30}(?:validation|validate)|schema.{0,30}(?:compliance|match)/i;

/**
 * The order matters, since one message can match several patterns. One that names both the maximum
 * context and max_tokens counts as too large, which generateBatch can remedy, and not as a
 * rejected budget, which it can't.
 */
function requestProblem(status: number, { code, message }: Details): AiProblem {
  if (code === 'context_length_exceeded' || status === 413 || TOO_LARGE.test(message)) {
    const advice = 'Torva can retry automatically with a compact document context.';
    const words = `The AI provider could not fit the full editing context. ${advice} ${UNCHANGED}`;
    return problem(words, 'context_too_large', 'retry');
  }
  if (code === 'json_validate_failed' || BADLY_FORMATTED.test(message)) {
    const advice = 'Torva can retry this request using its compatible JSON format.';
    const words = `The AI provider could not format the graphics response. ${advice} ${UNCHANGED}`;
    return problem(words, 'structured_output_failed', 'retry');
  }
  if (/max_completion_tokens|max_tokens/i.test(message)) {
    const cause = 'This is a provider/model setting problem, not a problem with your description.';
    const words = `The AI provider rejected its configured response budget. ${cause} ${UNCHANGED}`;
    return problem(words, 'token_budget_rejected', 'model');
  }
  // Setting names are searched for after the formatting failures, so a message that also says the
  // generated JSON was bad still gets the retry in the compatible format.
  if (/response_format|json_schema|reasoning_effort|include_reasoning/i.test(message)) {
    const advice = 'Select the default Groq model and reconnect.';
    const words = `The AI provider rejected the response format or model settings. ${advice} ${UNCHANGED}`;
    return problem(words, 'request_format_rejected', 'model');
  }
  const cause = 'This does not mean the description or layer count is too large.';
  const words = `The AI provider rejected the graphics request (HTTP ${status}). ${cause} ${UNCHANGED}`;
  return problem(words, 'request_rejected', 'connection');
}
