import type { Request, RequestHandler } from 'express';
import { type Refusal, refuse, refusingByMessage } from '../middleware/refusals.ts';
import type { FriendService } from '../services/FriendService.ts';
import { leadingInteger } from '../utils/looseValues.ts';
import { typedIn } from './answers.ts';

const ANY_FAILURE: Refusal = ['', 400];

const callerOf = (request: Request) => request.user!.id;

/** Friends over HTTP; every route stands behind a guard that knows the caller. */
export class FriendController {
  constructor(private readonly friends: FriendService) {}

  readonly getFriends: RequestHandler = (request, response) => {
    response.json({ friends: this.friends.getFriends(callerOf(request)) });
  };

  readonly getPendingRequests: RequestHandler = (request, response) => {
    response.json({ requests: this.friends.getPendingRequests(callerOf(request)) });
  };

  readonly sendRequest = refusingByMessage([ANY_FAILURE], (request, response) => {
    const { email } = typedIn(request, 'email');
    if (!email) return refuse(response, 400, 'Email is required');
    this.friends.sendFriendRequest(callerOf(request), email);
    response.json({ success: true, message: 'Friend request sent' });
  });

  readonly acceptRequest = refusingByMessage([ANY_FAILURE], (request, response) => {
    const { requestId } = request.body ?? {};
    if (!requestId) return refuse(response, 400, 'Request ID is required');
    this.friends.acceptFriendRequest(callerOf(request), leadingInteger(requestId));
    response.json({ success: true, message: 'Friend request accepted' });
  });

  readonly declineRequest = refusingByMessage([ANY_FAILURE], (request, response) => {
    const { requestId } = request.body ?? {};
    if (!requestId) return refuse(response, 400, 'Request ID is required');
    this.friends.declineFriendRequest(callerOf(request), leadingInteger(requestId));
    response.json({ success: true, message: 'Friend request declined' });
  });

  readonly removeFriend: RequestHandler = (request, response) => {
    this.friends.removeFriend(callerOf(request), leadingInteger(request.params.friendId));
    response.json({ success: true, message: 'Friend removed' });
  };
}
