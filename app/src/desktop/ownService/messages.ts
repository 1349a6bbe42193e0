import type { Trouble } from '../../../shared/show.ts';
import type { SignedInUser } from '../../services/AuthService.ts';
import type { SerializedError } from '../../utils/errors.ts';

/** What the service on this computer tells the desktop. */
export type OwnServiceMessage = ({ type: 'ready' } & OwnServiceReady) | { type: 'fatal'; error: SerializedError };

export interface OwnServiceReady {
  port: number;
  certificate: string;
  /** Only from the start that made it. */
  firstAccount?: { email: string; password: string };
  /** Of its database. */
  trouble: Trouble | null;
  /** A session of the first account, for a desktop that has no screen to sign in on. */
  operator: { user: SignedInUser; sessionCookie: string };
}
