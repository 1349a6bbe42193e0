/*
 * Lists a caller's friends and pending requests, and sends, accepts, declines or removes them
 * through the friend service. The caller is taken from request.user and never from the body, so
 * the body or path can only name the other side or the request. Missing input is refused before
 * the service is called; what the service throws goes on to the error handling outside.
 */
import type { RequestHandler } from 'express';
import type { FriendService } from '../services/FriendService.ts';
import { refusal } from '../utils/errors.ts';
import { leadingInteger } from '../utils/looseValues.ts';
import { typedIn } from './answers.ts';

/** Friends over HTTP; every route stands behind a guard that knows the caller. */
export class FriendController {
  constructor(private readonly friends: FriendService) {}

  readonly getFriends: RequestHandler = (request, response) => {
    response.json({ friends: this.friends.getFriends(request.user!.id) });
  };

  readonly getPendingRequests: RequestHandler = (request, response) => {
    response.json({ requests: this.friends.getPendingRequests(request.user!.id) });
  };

  readonly sendRequest: RequestHandler = (request, response) => {
    const { email } = typedIn(request, 'email');
    if (!email) throw refusal('Email is required');
    this.friends.sendFriendRequest(request.user!.id, email);
    response.json({ success: true, message: 'Friend request sent' });
  };

  readonly acceptRequest: RequestHandler = (request, response) => {
    const { requestId } = request.body ?? {};
    if (!requestId) throw refusal('Request ID is required');
    // The caller's id goes along with the request's, so the service can tell whether this request
    // is his to accept.
    this.friends.acceptFriendRequest(request.user!.id, leadingInteger(requestId));
    response.json({ success: true, message: 'Friend request accepted' });
  };

  readonly declineRequest: RequestHandler = (request, response) => {
    const { requestId } = request.body ?? {};
    if (!requestId) throw refusal('Request ID is required');
    this.friends.declineFriendRequest(request.user!.id, leadingInteger(requestId));
    response.json({ success: true, message: 'Friend request declined' });
  };

  readonly removeFriend: RequestHandler = (request, response) => {
    // The path names only the friend; the other half of the pair is always the caller.
    this.friends.removeFriend(request.user!.id, leadingInteger(request.params.friendId));
    response.json({ success: true, message: 'Friend removed' });
  };
}
