import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import { setTimeout } from 'node:timers/promises';
import jwt from 'jsonwebtoken';
import type { SecurityChallenge } from '../../app/src/middleware/ContactChallenge.ts';
import { postJson } from '../support/accounts.ts';
import { startTestServer, type TestServer } from '../support/startTestServer.ts';

const env = { JWT_SECRET: 'of this site', ADMIN_EMAIL: 'Chief@example.com', ADMIN_PASSWORD: 'a long password' };
const start = (options = {}) => startTestServer({ script: 'web/server.js', env, ...options });

let site: TestServer;
before(async () => {
  site = await start();
});
after(() => site.stop());

const post = (path: string, body: object = {}, headers = {}) => postJson(site.url + path, body, headers);
const get = (path: string, headers = {}) => fetch(site.url + path, { headers });
// biome-ignore lint/suspicious/noExplicitAny: each test knows what it asked for
const read = async (response: Response | Promise<Response>): Promise<any> => (await response).json();
const cookieOf = (response: Response) => ({ Cookie: response.headers.getSetCookie().at(-1)!.split(';')[0]! });
const signIn = async (email: string, password: string) => cookieOf(await post('/api/auth/login', { email, password }));

async function answers(response: Response | Promise<Response>, status: number, body: object): Promise<void> {
  const answered = await response;
  assert.deepEqual([answered.status, await answered.json()], [status, body]);
}

test('starts with its three settings only, and keeps its accounts when it starts again', async () => {
  for (const name of Object.keys(env)) {
    await assert.rejects(start({ env: { ...env, [name]: '' } }), new RegExp(`ended with 1:.*${name}`, 's'));
  }
  assert.ok(site.output().includes(env.ADMIN_EMAIL) && !site.output().includes(env.ADMIN_PASSWORD));
  await site.kill();
  site = await start({ folder: site.folder });
  const { users } = await read(get('/api/admin/users', await signIn(env.ADMIN_EMAIL, env.ADMIN_PASSWORD)));
  assert.equal(users.length, 1);
});

test('shows its pages, with their styles and scripts, and offers nothing that it has not', async () => {
  const pages = ['', 'features', 'downloads', 'studioclock', 'contact', 'login', 'register', 'dashboard', 'admin'];
  for (const page of pages) {
    const response = await get(`/${page}`);
    const html = await response.text();
    assert.equal(response.status, 200, html);
    const assets = html.match(/(?<=(?:href|src)=")\/dist\/[^"]+/g) ?? [];
    assert.ok(assets.length >= 2 && !html.includes('Asset not found'), page);
    const links = html.match(/(?<=<a [^>]*href=")\/(?!downloads\/)[^"#]*/g) ?? [];
    for (const needed of new Set([...assets, ...links])) assert.equal((await get(needed)).status, 200, needed);
    assert.doesNotMatch(html, /Change password|Forgot password|Create team/);
  }
});

test('registers people by the address they typed, and tells a stranger nothing', async () => {
  const ann = { email: 'Ann@example.com', password: 'secret' };
  const registered = await post('/api/auth/register', { ...ann, name: 'Ann' });
  const headers = cookieOf(registered);
  const { success, user } = await read(registered);
  assert.deepEqual([success, user.email, user.name], [true, ann.email, 'Ann']);
  await answers(post('/api/auth/register', ann), 400, { error: 'Email already registered' });
  assert.equal(
    (await post('/api/auth/register', { ...ann, email: 'long@example.com', name: 'x'.repeat(5000) })).status,
    400,
  );
  assert.equal((await post('/api/auth/register', { ...ann, email: 'ann@example.com' })).status, 200);
  await answers(post('/api/auth/login', { email: ann.email }), 400, { error: 'Email and password required' });
  for (const wrong of [
    { ...ann, password: 'x' },
    { ...ann, email: 'ANN@example.com' },
  ]) {
    await answers(post('/api/auth/login', wrong), 401, { error: 'Invalid credentials' });
  }
  await answers(post('/api/auth/login', ann), 200, { success: true, user: { email: ann.email, name: 'Ann' } });

  assert.equal((await read(get('/api/auth/me', headers))).user.email, ann.email);
  const claims = { id: 1, email: env.ADMIN_EMAIL, is_admin: 1 };
  const tokens = [jwt.sign(claims, 'another secret'), jwt.sign(claims, env.JWT_SECRET, { expiresIn: -1 }), 'x', ''];
  for (const token of tokens) {
    const bearer = { Authorization: `Bearer ${token}` };
    await answers(get('/api/auth/me', bearer), 401, { error: 'Authentication required' });
    await answers(get('/api/admin/users', bearer), 403, { error: 'Admin access required' });
  }
  await answers(get('/api/admin/contacts', headers), 403, { error: 'Admin access required' });
});

test('takes a message behind a question, for the administrator to read', async () => {
  let visitors = 0;
  const send = (form: object) => post('/api/contact', form, { 'X-Forwarded-For': `192.0.2.${++visitors}` });
  /** Answers a question, again and again until a person could have done it. */
  const sendWith = async ({ token, question }: SecurityChallenge, form: object) => {
    const [a, b] = question.match(/\d/g)!.map(Number);
    const securityAnswer = String(a! + b!);
    for (;;) {
      const response = await send({ ...form, securityToken: token, securityAnswer });
      const answer = await read(response);
      if (!/take a moment/.test(answer.error)) return { status: response.status, ...answer };
      await setTimeout(100);
    }
  };
  const { challenge } = await read(send({}));
  const incomplete = await sendWith(challenge, { name: 'Ann', email: 'ann@example.com', message: '' });
  assert.deepEqual([incomplete.status, incomplete.error], [400, 'All fields required']);
  assert.match((await sendWith(challenge, {})).error, /expired/);
  const sent = await sendWith(incomplete.challenge, { name: 'Ann', email: 'Ann@example.com', message: 'Hello' });
  assert.deepEqual([sent.status, sent.message], [200, 'Message sent successfully']);

  const admin = await signIn(env.ADMIN_EMAIL, env.ADMIN_PASSWORD);
  const kept = async () => (await read(get('/api/admin/contacts', admin))).contacts;
  const [{ id, created_at, ...message }, ...more] = await kept();
  assert.deepEqual([message, more], [{ name: 'Ann', email: 'Ann@example.com', message: 'Hello', is_read: 0 }, []]);
  for (const read of [id, 999])
    await answers(post(`/api/admin/contacts/${read}/read`, {}, admin), 200, { success: true });
  assert.equal((await kept())[0].is_read, 1);
});

test('lets the controller of this computer ask, and no other page', async () => {
  for (const [origin, allowed] of [
    ['http://localhost:9156', 'http://localhost:9156'],
    ['http://127.0.0.1:9156', 'http://127.0.0.1:9156'],
    ['http://localhost:9157', null],
    ['https://example.com', null],
  ]) {
    const { status, headers } = await fetch(`${site.url}/api/auth/me`, {
      method: 'OPTIONS',
      headers: { Origin: origin! },
    });
    assert.deepEqual([status, headers.get('access-control-allow-origin')], [200, allowed]);
  }
});
