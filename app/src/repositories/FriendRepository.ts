/*
 * Keeps friend requests and friendships as rows of the friends table. Whatever takes two account
 * ids sorts them before it binds them, so callers may pass a pair in either order. A request
 * starts as pending and becomes a friendship by a change of its status, which goes by the row's
 * own id.
 */
import type { Connection } from '../database/connection.ts';
import type { DatabaseService } from '../database/DatabaseService.ts';

export type FriendshipStatus = 'pending' | 'accepted';

/** One pair of accounts, the smaller id first; who asked is not kept. */
export interface Friendship {
  id: number;
  user_id1: number;
  user_id2: number;
  status: FriendshipStatus;
  created_at: string;
  updated_at: string;
}

/** A friendship as one of the two sees it: the other account. */
export interface FriendEntry {
  id: number;
  status: FriendshipStatus;
  friend_id: number;
  email: string;
  name: string;
}

/**
 * Both inOrder(7, 3) and inOrder(3, 7) give [3, 7]. Without it, a search or a delete would miss
 * the stored row when the larger id came first.
 */
const inOrder = (one: number, other: number) => [Math.min(one, other), Math.max(one, other)] as const;

export class FriendRepository {
  private readonly db: Connection;

  constructor(database: DatabaseService) {
    this.db = database.getDb();
  }

  addFriend(userId1: number, userId2: number): void {
    this.db
      .prepare("INSERT INTO friends (user_id1, user_id2, status) VALUES (?, ?, 'pending')")
      .run(...inOrder(userId1, userId2));
  }

  updateStatusById(requestId: number, status: FriendshipStatus): void {
    this.db
      .prepare('UPDATE friends SET status = ?, updated_at = CURRENT_TIMESTAMP WHERE id = ?')
      .run(status, requestId);
  }

  findById(requestId: number): Friendship | undefined {
    return this.db.prepare<[number], Friendship>('SELECT * FROM friends WHERE id = ?').get(requestId);
  }

  findFriendship(userId1: number, userId2: number): Friendship | undefined {
    return this.db
      .prepare<[number, number], Friendship>('SELECT * FROM friends WHERE user_id1 = ? AND user_id2 = ?')
      .get(...inOrder(userId1, userId2));
  }

  /** Friends and open requests alike, by the other account's name. */
  getFriends(userId: number): FriendEntry[] {
    // The join picks the other side of each pair: for account 3, the row (3, 7) leads to account 7
    // and the row (1, 3) to account 1. The id settles the order among equal names.
    return this.db
      .prepare<[{ userId: number }], FriendEntry>(
        `SELECT friends.id, status, users.id AS friend_id, email, name
        FROM friends JOIN users ON users.id = iif(user_id1 = @userId, user_id2, user_id1)
        WHERE user_id1 = @userId OR user_id2 = @userId
        ORDER BY name, friends.id`,
      )
      .all({ userId });
  }

  deleteFriendship(userId1: number, userId2: number): void {
    this.db.prepare('DELETE FROM friends WHERE user_id1 = ? AND user_id2 = ?').run(...inOrder(userId1, userId2));
  }

  deleteById(requestId: number): void {
    this.db.prepare('DELETE FROM friends WHERE id = ?').run(requestId);
  }
}
