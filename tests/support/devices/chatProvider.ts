import { EventEmitter, once } from 'node:events';
import { createServer, type IncomingHttpHeaders, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';
import type { AiOperation } from '../../../app/shared/designer/assistant/commands.ts';
import { answerAsDesigner } from './chatDesigner.ts';

interface Turn {
  role: string;
  content: string | { type: string; text?: string }[];
}

export interface ChatRequest {
  headers: IncomingHttpHeaders;
  model: string;
  messages: Turn[];
  max_completion_tokens?: number;
  reasoning_effort?: string;
  response_format?: { type: string };
}

export interface ChatReply {
  status?: number;
  headers?: Record<string, string>;
  /** What the model says; an object is sent as its JSON. */
  says?: unknown;
  finishReason?: string;
  /** The whole answer, where it is no completion. */
  body?: unknown;
}

export type ChatScript = (request: ChatRequest, response: ServerResponse) => ChatReply | Promise<ChatReply>;

export interface ChatProviderStandIn {
  /** What is entered as its address. */
  url: string;
  origin: string;
  requests: ChatRequest[];
  /** Tells of each as "request". */
  events: EventEmitter<{ request: [string] }>;
  /** The next answers, in their order; afterwards it designs by itself. */
  script: ChatScript[];
  models: string[];
  close(): void;
}

/** A provider of chat completions that answers as it was told. */
export async function startChatProvider(port = 0): Promise<ChatProviderStandIn> {
  const provider: Omit<ChatProviderStandIn, 'url' | 'origin' | 'close'> = {
    requests: [],
    events: new EventEmitter(),
    script: [],
    models: ['text-embedding-small', 'harbour-1', 'harbour-1-mini'],
  };
  const chat = async (request: ChatRequest, response: ServerResponse): Promise<ChatReply> => {
    provider.requests.push(request);
    provider.events.emit('request', askedIn(request));
    return (provider.script.shift() ?? answerAsDesigner)(request, response);
  };
  const server = createServer(async (request, response) => {
    const isList = request.url!.endsWith('/models');
    const body = isList ? '{}' : await text(request);
    const reply: ChatReply = isList
      ? { body: { data: provider.models.map((id) => ({ id })) } }
      : await chat({ ...JSON.parse(body), headers: request.headers }, response);
    const { status = 200, headers = {}, says = '', finishReason = 'stop' } = reply;
    const content = typeof says === 'string' ? says : JSON.stringify(says);
    const completion = { choices: [{ message: { role: 'assistant', content }, finish_reason: finishReason }] };
    response.writeHead(status, { 'Content-Type': 'application/json', ...headers });
    response.end(JSON.stringify(reply.body ?? completion));
  });
  server.listen(port, '127.0.0.1');
  await once(server, 'listening');
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  return Object.assign(provider, {
    origin,
    url: `${origin}/v1`,
    close() {
      server.close();
      server.closeAllConnections();
    },
  });
}

/** The words of the last turn, whatever comes with them. */
function lastWords({ messages }: ChatRequest): string {
  const content = messages.at(-1)?.content ?? '';
  return typeof content === 'string' ? content : (content.find((part) => part.text)?.text ?? '');
}

export interface Asked {
  prompt?: string;
  document?: { selection: string[]; layers: { id: string; name: string; hold: Record<string, number> }[] };
  /** Why the answer before couldn't be used. */
  error?: string;
}

/** What the designer asks; a plain question has only its words. */
export function readAsked(request: ChatRequest): Asked {
  const words = lastWords(request);
  return words.startsWith('{') ? JSON.parse(words) : { prompt: words };
}

function askedIn(request: ChatRequest): string {
  const { prompt, error } = readAsked(request);
  return error ? `Try again: ${error}` : `${prompt}`;
}

export const saying =
  (summary: string, ...operations: (AiOperation | object)[]): ChatScript =>
  () => ({ says: { summary, operations } });
