/*
 * Handles friend requests and friendships, which are the same kind of record, told apart by
 * status. A request is made by address, then accepted or declined by its own id, once requireOwn
 * has found the caller to be one of the two accounts. Both lists filter the same entries by
 * status.
 */
import type { FriendEntry, FriendRepository, Friendship } from '../repositories/FriendRepository.ts';
import type { UserRepository } from '../repositories/UserRepository.ts';
import { refusal } from '../utils/errors.ts';

export class FriendService {
  constructor(
    private readonly friends: FriendRepository,
    private readonly users: UserRepository,
  ) {}

  sendFriendRequest(userId: number, email: string): void {
    const friend = this.users.findByAddress(email.toLowerCase().trim());
    if (!friend) throw refusal('User not found');
    if (friend.id === userId) throw refusal('You cannot add yourself as a friend');
    const existing = this.friends.findFriendship(userId, friend.id);
    if (existing?.status === 'accepted') throw refusal('You are already friends');
    // Any status but accepted ends here, so a pair that has a record gets no second one.
    if (existing) throw refusal('A friend request is already pending');
    this.friends.addFriend(userId, friend.id);
  }

  /** Either of the two may accept, also the one that asked. */
  acceptFriendRequest(userId: number, requestId: number): void {
    const { status } = this.requireOwn(userId, requestId);
    // Accepting again is no error and writes nothing.
    if (status !== 'accepted') this.friends.updateStatusById(requestId, 'accepted');
  }

  declineFriendRequest(userId: number, requestId: number): void {
    // Must come before the deletion, which goes by the request's id alone.
    this.requireOwn(userId, requestId);
    this.friends.deleteById(requestId);
  }

  private requireOwn(userId: number, requestId: number): Friendship {
    const friendship = this.friends.findById(requestId);
    if (!friendship) throw refusal('Friend request not found');
    if (![friendship.user_id1, friendship.user_id2].includes(userId)) throw refusal('Unauthorized');
    return friendship;
  }

  getFriends(userId: number): FriendEntry[] {
    return this.friends.getFriends(userId).filter(({ status }) => status === 'accepted');
  }

  /** Requests that the account sent or received. */
  getPendingRequests(userId: number): FriendEntry[] {
    return this.friends.getFriends(userId).filter(({ status }) => status === 'pending');
  }

  /**
   * Takes the other account's id, not that of a request.
   */
  removeFriend(userId: number, friendId: number): void {
    this.friends.deleteFriendship(userId, friendId);
  }
}
