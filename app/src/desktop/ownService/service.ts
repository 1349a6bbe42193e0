/*
 * Sees to it that the server has an administrator and only then hands out the way in. openService
 * waits for findOperator, which takes the first user or registers one, and afterwards builds the
 * function that lets connections into the server.
 */
import { randomBytes } from 'node:crypto';
import type { Socket } from 'node:net';
import { container, server } from '../../../server.ts';
import { signedInUser } from '../../services/AuthService.ts';
import { frontOf } from './front.ts';
import type { OwnServiceReady } from './messages.ts';
import { settings } from './settings.ts';

const EMAIL = 'operator@torva.local';

type Operator = Omit<OwnServiceReady, 'port' | 'certificate'>;

/** Nobody comes in before there is an operator: whoever registers first would be taken for one. */
export async function openService(): Promise<{ operator: Operator; letIn(connection: Socket): void }> {
  return { operator: await findOperator(), letIn: frontOf(server, settings) };
}

/** On a fresh machine there has to be somebody. */
async function findOperator(): Promise<Operator> {
  const auth = container.resolve('authService');
  const first = auth.users.findFirst();
  // Nine random bytes make twelve base64url characters. Only the start that registers the account
  // gives the password back; later ones leave firstAccount undefined.
  const firstAccount = first ? undefined : { email: EMAIL, password: randomBytes(9).toString('base64url') };
  if (firstAccount) await auth.register(firstAccount.email, firstAccount.password, 'Operator');
  const { id } = first ?? auth.users.findByEmail(EMAIL)!;
  auth.users.ensureAdministrator(id);
  // Read after the administrator step, so that the session is made from the record as it stands
  // then.
  const user = auth.users.findById(id)!;
  const { trouble } = container.resolve('database');
  return {
    trouble,
    firstAccount,
    operator: { user: signedInUser(user), sessionCookie: `token=${auth.generateToken(user)}` },
  };
}
