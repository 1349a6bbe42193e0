import { io, type Socket } from 'socket.io-client';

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

/** A page's connection to the hub, once it is in its rooms. */
export async function connectPage(
  url: string,
  auth: Record<string, unknown> = {},
  tls: { ca?: string } = {},
): Promise<Socket> {
  const socket = io(url, { auth, transports: ['websocket'], forceNew: true, reconnection: false, ...tls });
  await new Promise<void>((resolve, reject) => {
    socket.once('connect', resolve);
    socket.once('connect_error', reject);
  });
  return socket;
}
