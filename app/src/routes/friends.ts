/*
 * Binds the friend addresses to one controller over the shared friend service, all behind the same
 * check.
 */
import { FriendController } from '../controllers/FriendController.ts';
import type { ServerContext } from './context.ts';

export function registerFriendRoutes({ app, auth, container }: ServerContext): void {
  const friends = new FriendController(container.resolve('friendService'));
  const signedIn = auth.requireAuthOrRenderToken;
  // The methods are handed over without their object, so they must work when Express calls them
  // detached from `friends`.
  app.get('/api/friends', signedIn, friends.getFriends);
  app.get('/api/friends/pending', signedIn, friends.getPendingRequests);
  app.post('/api/friends/request', signedIn, friends.sendRequest);
  app.post('/api/friends/accept', signedIn, friends.acceptRequest);
  app.post('/api/friends/decline', signedIn, friends.declineRequest);
  app.delete('/api/friends/:friendId', signedIn, friends.removeFriend);
}
