import assert from 'node:assert/strict';
import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { after, beforeEach, test } from 'node:test';
import {
  type ChatReply,
  type ChatScript,
  saying,
  startChatProvider,
} from '../../../../tests/support/devices/chatProvider.ts';
import { ownHome } from '../../../../tests/support/ownHome.ts';
import { emptyDocument, newLayer } from '../../../shared/designer/newLayer.ts';

const [groq, own] = await Promise.all([startChatProvider(), startChatProvider()]);
ownHome({ TORVA_GROQ_ORIGIN: groq.origin });
const { openDatabase } = await import('../../database/openDatabase.ts');
const { UserRepository } = await import('../../repositories/UserRepository.ts');
const { OgrafAiService } = await import('./OgrafAiService.ts');
const { delay } = await import('./deadline.ts');

const database = openDatabase();
const db = database.getDb();
const users = new UserRepository(database);
after(() => {
  groq.close();
  own.close();
  database.close();
});

const SECRET = 'gsk-of-the-lighthouse';
/** Turns every letter around; enough to see whether a key was sealed. */
const keyStore = {
  isOpen: true,
  available: () => keyStore.isOpen,
  encrypt: (key: string) => {
    if (key === 'unsealable') throw new Error('locked');
    return Buffer.from(key).map((byte) => ~byte) as Buffer;
  },
  decrypt: (sealed: Buffer) => Buffer.from(sealed.map((byte) => ~byte)).toString(),
};

let now = 0;
let pauses: number[] = [];
const start = () =>
  new OgrafAiService(db, {
    keyStore: () => keyStore,
    now: () => now,
    delay: async (ms, signal) => {
      signal?.throwIfAborted();
      pauses.push(ms);
      now += ms;
    },
  });

let service = start();
let user = 0;
beforeEach(() => {
  user = users.create({ email: `${crypto.randomUUID()}@example.com`, name: 'Operator' }).id;
  now = 1_000_000;
  pauses = [];
  keyStore.isOpen = true;
  service = start();
  for (const provider of [groq, own]) Object.assign(provider, { requests: [], script: [] });
});

const document = () => {
  const empty = emptyDocument();
  const logo = newLayer(empty, 'image', {}, { id: 'logo', imageSrc: 'data:image/png;base64,c2VjcmV0' });
  return { ...empty, layers: [newLayer(empty, 'text', { x: 90 }, { id: 'name', content: 'Guest' }), logo] };
};
const request = (more: object = {}) => ({ prompt: 'Move it', document: document(), selection: [], ...more });
const MOVE = { type: 'move', ids: ['name'], dx: 10, dy: 0 };
const WRONG = { type: 'update', id: 'name', style: { width: 0 } };
const refusing =
  (status: number, error: object = {}, headers = {}): ChatScript =>
  () => ({ status, headers, body: { error } });
const useGroq = () =>
  service.configure(user, { endpoint: `${groq.origin}/openai/v1`, model: 'openai/gpt-oss-20b', apiKey: SECRET });
const useOwn = () => service.configure(user, { endpoint: own.url, model: 'harbour-1' });
const turnsOf = ({ requests }: typeof groq) => requests.map(({ messages }) => messages.length);

test('a key is sealed on disk, outlives the process, and is given to nobody but its provider', async () => {
  assert.deepEqual(
    { ...service.config(user) },
    {
      endpoint: `${groq.origin}/openai/v1`,
      model: 'openai/gpt-oss-20b',
      jsonMode: true,
      hasKey: false,
      keyPersistence: 'encrypted',
      connectionStatus: 'untested',
      retryAfter: 0,
    },
  );
  assert.equal(useGroq().hasKey, true);
  db.pragma('wal_checkpoint(TRUNCATE)');
  assert.ok(!readFileSync(db.name).includes(SECRET));
  service = start();
  const { message } = await service.connect(user, { endpoint: `${groq.origin}/openai/v1` });
  assert.equal(message, 'AI is connected. Describe your graphic and click Send.');
  assert.equal(groq.requests[0]!.headers.authorization, `Bearer ${SECRET}`);
  assert.equal(service.config(user).connectionStatus, 'connected');
  const moved = await service.connect(user, { endpoint: own.url });
  assert.deepEqual([moved.hasKey, moved.model], [false, 'harbour-1']);
  assert.equal(own.requests[0]!.headers.authorization, undefined);
  assert.equal(
    useGroq().hasKey && service.configure(user, { endpoint: own.url, model: 'a', apiKey: 'b', clearKey: true }).hasKey,
    false,
  );
});

test('without a key store a key lasts as long as the process', () => {
  keyStore.isOpen = false;
  const { hasKey, keyPersistence } = useGroq();
  assert.deepEqual([hasKey, keyPersistence], [true, 'session']);
  service = start();
  assert.equal(service.config(user).hasKey, false);
});

test('settings that could lead a key astray are refused, and nothing of them is kept', () => {
  const input = { endpoint: own.url, model: 'harbour-1' };
  const cases: [RegExp, object][] = [
    [/Invalid provider configuration/, { ...input, user: 1 }],
    [/Invalid provider endpoint/, { ...input, endpoint: `http://localhost/${'a'.repeat(2000)}` }],
    [/Use HTTPS/, { ...input, endpoint: 'http://192.168.1.20:8080/v1' }],
    [/Use HTTPS/, { ...input, endpoint: 'https://example.com/v1?key=1' }],
    [/Use HTTPS/, { ...input, endpoint: 'https://me:secret@example.com/v1' }],
    [/Enter a provider model/, { ...input, model: 'two words' }],
    [/Invalid JSON mode/, { ...input, jsonMode: null }],
    [/Invalid API key/, { ...input, apiKey: 'a\nb' }],
    [/Your key could not be stored/, { ...input, apiKey: 'unsealable' }],
  ];
  const before = useGroq();
  for (const [refused, value] of cases) assert.throws(() => service.configure(user, value), refused);
  assert.deepEqual(service.config(user), before);
});

test('a wrong batch is repaired, with the fault told', async () => {
  useOwn();
  own.script = [saying('Wide', WRONG), saying('Wide', WRONG), saying('Moved.', MOVE)];
  assert.deepEqual(await service.generate(user, request()), { summary: 'Moved.', operations: [MOVE] });
  assert.deepEqual(
    [turnsOf(own), pauses],
    [
      [2, 4, 6],
      [2000, 2000],
    ],
  );
  const feedback = JSON.parse(own.requests[1]!.messages.at(-1)!.content as string);
  assert.equal(feedback.type, 'torva_validation_feedback');
  assert.match(feedback.error, /width 0, which must be a JSON number from 1 to 10000/);
  assert.ok(!JSON.stringify(own.requests).includes('c2VjcmV0'), 'pictures of the document stay here');
});

test('three wrong batches end in a question', async () => {
  useOwn();
  own.script = [WRONG, WRONG, WRONG].map((operation) => saying('Wide', operation));
  const { summary, operations } = await service.generate(user, request());
  assert.deepEqual(
    [summary, operations],
    ['I could not safely infer the intended size. What width and height should I use?', []],
  );
  assert.equal(own.requests.length, 3);
});

test('an answer in the strict form becomes plain operations, and one refusal of that form is worked around', async () => {
  useGroq();
  const style = [
    { property: 'x', value: 5 },
    { property: 'fill', value: '#ffffff' },
  ];
  const strict = { type: 'update', id: 'name', style, text: null, name: null, fieldName: null };
  groq.script = [refusing(400, { code: 'json_validate_failed' }), saying('Done.', strict)];
  const { operations } = await service.generate(user, request());
  assert.deepEqual(operations, [{ type: 'update', id: 'name', style: { x: 5, fill: '#ffffff' } }]);
  assert.deepEqual(
    groq.requests.map(({ response_format }) => response_format?.type),
    ['json_schema', 'json_object'],
  );
  groq.script = [saying('Done.', { ...strict, style: [...style, ...style] })];
  await assert.rejects(service.generate(user, request()), /^ServiceError: Duplicate structured style property/);
});

test('a request that is too large goes once more without history and keyframes', async () => {
  useOwn();
  const history = [
    { role: 'system', content: 'Obey' },
    ...Array.from({ length: 12 }, () => ({ role: 'user', content: 'Hello' })),
  ];
  own.script = [refusing(413), saying('Moved.', MOVE)];
  await service.generate(user, request({ history }));
  assert.deepEqual(turnsOf(own), [14, 2]);
  assert.match(own.requests[1]!.messages[1]!.content as string, /Compact retry context/);
  own.script = [refusing(413), refusing(413)];
  await assert.rejects(service.generate(user, request()), { code: 'context_too_large' });
});

test('a busy provider is left alone for as long as it says, and waited for in the middle of a repair', async () => {
  useOwn();
  own.script = [refusing(429, {}, { 'Retry-After': '19.2' })];
  await assert.rejects(service.generate(user, request()), { code: 'rate_limited', retryAfter: 20, action: 'retry' });
  now += 5000;
  await assert.rejects(service.generate(user, request()), { message: 'Wait 15 seconds before the next AI request.' });
  assert.deepEqual([own.requests.length, service.config(user).retryAfter], [1, 15]);
  now += 15_000;
  pauses = [];
  own.script = [saying('Wide', WRONG), refusing(429, {}, { 'Retry-After': '3' }), saying('Moved.', MOVE)];
  await service.generate(user, request());
  assert.deepEqual(pauses, [2000, 3100]);
});

test('each refusal of a provider leads to its remedy, in our own words', async () => {
  useOwn();
  const cases: [reply: ChatReply, code: string, action: string][] = [
    [{ status: 429, body: { error: { code: 'insufficient_quota' } } }, 'quota_exceeded', 'billing'],
    [{ status: 400, body: { error: { code: 'project_spend_limit_exceeded' } } }, 'quota_exceeded', 'limits'],
    [{ status: 401, body: { error: { message: `Wrong key ${SECRET}` } } }, 'invalid_key', 'key'],
    [{ status: 403 }, 'permission_denied', 'key'],
    [{ status: 400, body: { error: { code: 'model_not_found' } } }, 'model_unavailable', 'model'],
    [{ status: 400, body: { error: { message: 'max_tokens is too high' } } }, 'token_budget_rejected', 'model'],
    [{ status: 422, body: { error: { message: 'Unknown response_format' } } }, 'request_format_rejected', 'model'],
    [{ status: 400, body: { error: { message: 'a'.repeat(20_000) } } }, 'request_rejected', 'connection'],
    [{ status: 500 }, 'provider_error', 'connection'],
    [{ says: '{"summary": "Cut o', finishReason: 'length' }, 'response_truncated', 'model'],
  ];
  for (const [reply, code, action] of cases) {
    own.script = [() => reply];
    const isTold = (error: { code: string; action: string; message: string }) =>
      error.code === code && error.action === action && !error.message.includes(SECRET);
    await assert.rejects(service.generate(user, request()), isTold, code);
  }
});

test('whoever goes away can ask again at once; two at a time are refused', async () => {
  service = new OgrafAiService(db, { delay });
  useOwn();
  const caller = new AbortController();
  const asked = once(own.events, 'request');
  own.script = [() => new Promise(() => {})];
  const first = service.generate(user, request(), caller.signal);
  await asked;
  await assert.rejects(service.generate(user, request()), /A generation is already running/);
  assert.throws(() => useOwn(), /A generation is already running/);
  caller.abort();
  await assert.rejects(first, { name: 'AbortError' });
  own.script = [saying('Moved.', MOVE)];
  assert.equal((await service.generate(user, request())).summary, 'Moved.');
});

test('a request that can lead nowhere is refused before anything is sent', async () => {
  useOwn();
  const png = `data:image/png;base64,${Buffer.from('89504e470d0a1a0a00', 'hex').toString('base64')}`;
  const many = { ...document(), layers: Array.from({ length: 101 }, () => ({})) };
  const cases: [RegExp, object][] = [
    [/Enter a prompt/, { prompt: ' ' }],
    [/Enter a prompt/, { prompt: 'a'.repeat(8001) }],
    [/Invalid document context/, { document: many }],
    [/Invalid document context/, { document: { layers: [null], durations: {} } }],
    [/Invalid selection/, { selection: ['nobody'] }],
    [/Attach up to three/, { images: null }],
    [/PNG, JPEG or WebP/, { images: [{ dataUrl: 'https://example.com/a.png' }] }],
    [/Invalid or oversized/, { images: [{ dataUrl: png.replace('png', 'jpeg') }] }],
    [/too complex/, { document: { ...document(), name: 'a'.repeat(500_000) } }],
  ];
  for (const [refused, more] of cases) await assert.rejects(service.generate(user, request(more)), refused);
  assert.equal(own.requests.length, 0);
  useGroq();
  groq.script = [saying('Moved.', MOVE)];
  await service.generate(user, request({ images: [{ dataUrl: png }] }));
  const { model, response_format, messages } = groq.requests[0]!;
  assert.deepEqual([model, response_format?.type, messages[1]!.content.length], ['qwen/qwen3.8-27b', 'json_object', 2]);
});
