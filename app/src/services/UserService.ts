import type { UserListEntry, UserRecord, UserRepository } from '../repositories/UserRepository.ts';

export type PublicUser = Omit<UserRecord, 'password_hash' | 'session_round'>;

/** Accounts as other parts may see them: never with their password hash. */
export class UserService {
  constructor(private readonly users: UserRepository) {}

  getUserById(userId: number): PublicUser | null {
    return orNull(this.users.findById(userId));
  }

  getUserByEmail(email: string): PublicUser | null {
    return orNull(this.users.findByEmail(email));
  }

  getAllUsers(): Iterable<UserListEntry[]> {
    return this.users.findAll();
  }

  rename(userId: number, name: string): void {
    this.users.updateName(userId, name);
  }

  /** False when nobody has that id. */
  deleteUser(userId: number): boolean {
    return this.users.delete(userId);
  }
}

const orNull = (user: UserRecord | undefined) => (user ? withoutSecrets(user) : null);

/** What of an account may leave the server. */
export function withoutSecrets({ password_hash: _hash, session_round: _round, ...user }: UserRecord): PublicUser {
  return user;
}
