import { io, type Socket } from 'socket.io-client';
import { PATIENCE_MS } from './patience.ts';

export interface TestAccount {
  id: number;
  email: string;
  render_token: string;
  /** Headers that sign a request in as this account. */
  headers: { Cookie: string };
  token: string;
}

/** Registers an account through the server's own door. */
export async function registerAccount(url: string, email: string, password = 'correct horse'): Promise<TestAccount> {
  const registered = await postJson(`${url}/api/auth/register`, { email, password, name: email.split('@')[0] });
  if (!registered.ok) throw new Error(`Registration failed: ${await registered.text()}`);
  const answer = await postJson(`${url}/api/auth/login`, { email, password });
  const token = /token=([^;]+)/.exec(answer.headers.get('set-cookie') ?? '')?.[1] ?? '';
  const { user } = (await answer.json()) as { user: TestAccount };
  return { ...user, token, headers: { Cookie: `token=${token}` } };
}

export function postJson(url: string, body: unknown, headers: Record<string, string> = {}): Promise<Response> {
  return fetch(url, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json', ...headers },
    body: JSON.stringify(body),
  });
}

export const ADMIN = { email: 'admin@example.com', password: 'a long password' };
export const WITH_ADMIN = { ADMIN_EMAIL: ADMIN.email, ADMIN_PASSWORD: ADMIN.password };

/** The headers that sign a request in as the administrator of a server that began with `WITH_ADMIN`. */
export async function signInAdmin(url: string): Promise<{ Cookie: string }> {
  const signedIn = await postJson(`${url}/api/auth/login`, ADMIN);
  return { Cookie: signedIn.headers.getSetCookie().at(-1)!.split(';')[0]! };
}

// biome-ignore lint/suspicious/noExplicitAny: each test knows what it asked for
export type Answer = [status: number, body: any];

/** Asks a server for "GET /api/…" and the like. */
export async function ask(url: string, route: string, headers: Record<string, string>, body?: object): Promise<Answer> {
  const [method, path] = route.split(' ') as [string, string];
  const json = body && { body: JSON.stringify(body), headers: { ...headers, 'Content-Type': 'application/json' } };
  const response = await fetch(url + path, { method, headers, ...json });
  return [response.status, await response.json()];
}

/** A page's connection to the hub, once it is in its rooms. */
export async function connectPage(
  url: string,
  auth: Record<string, unknown> = {},
  tls: { ca?: string } = {},
): Promise<Socket> {
  const once = { forceNew: true, reconnection: false, timeout: PATIENCE_MS };
  const socket = io(url, { auth, transports: ['websocket'], ...once, ...tls });
  await new Promise<void>((resolve, reject) => {
    socket.once('connect', resolve);
    socket.once('connect_error', reject);
  });
  return socket;
}
