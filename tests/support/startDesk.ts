/*
 * Starts a desktop server, registers an operator over its API, and then signs that operator in by
 * writing the session file into the server's folder. The file comes last because it needs the
 * account's id and token.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { registerAccount, type TestAccount } from './accounts.ts';
import { startTestServer, type TestServer } from './startTestServer.ts';

/** A desktop's server with an operator who is signed in on that desktop. */
export async function startDesk(env = {}): Promise<{ server: TestServer; operator: TestAccount }> {
  const server = await startTestServer({ desktop: true, env });
  const operator = await registerAccount(server.url, 'operator@example.com');
  signInOnDesktop(server, operator);
  return { server, operator };
}

type Operator = Pick<TestAccount, 'id' | 'email' | 'render_token'>;

export function signInOnDesktop({ folder }: TestServer, { id, email, render_token }: Operator): void {
  const session = { user_id: id, email, name: 'Operator', render_token, remote_cookie: '', signed_in_at: '' };
  mkdirSync(join(folder, '.torva'), { recursive: true });
  // Replaces an earlier session, so a second call puts another operator at the same desktop.
  writeFileSync(join(folder, '.torva/desktop-session.json'), JSON.stringify(session));
}
