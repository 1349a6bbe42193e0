import type { UserListEntry, UserRecord, UserRepository } from '../repositories/UserRepository.ts';

export type PublicUser = Omit<UserRecord, 'password_hash'>;

/** Accounts as other parts may see them: never with their password hash. */
export class UserService {
  constructor(private readonly users: UserRepository) {}

  getUserById(userId: number): PublicUser | null {
    return withoutHash(this.users.findById(userId));
  }

  getUserByEmail(email: string): PublicUser | null {
    return withoutHash(this.users.findByEmail(email));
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

function withoutHash(user: UserRecord | undefined): PublicUser | null {
  if (!user) return null;
  const { password_hash: _, ...rest } = user;
  return rest;
}
