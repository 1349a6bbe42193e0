/*
 * Connects the addresses for messages between friends and within a team with one controller, which
 * also gets the socket hub.
 */
import { ChatController } from '../controllers/ChatController.ts';
import type { ServerContext } from './context.ts';

export function registerChatRoutes({ app, auth, container, hub }: ServerContext): void {
  const chat = new ChatController(container.resolve('messageService'), container.resolve('teamService'), hub);
  // This is the middleware itself, so unlike requireAuth() it isn't called here.
  const signedIn = auth.requireAuthOrRenderToken;
  app.post('/api/message/send', signedIn, chat.sendMessage);
  app.get('/api/message/history/:friendId', signedIn, chat.getHistory);
  app.post('/api/message/delete', signedIn, chat.deleteMessage);
  app.post('/api/message/clear', signedIn, chat.clear);
  app.post('/api/message/team', signedIn, chat.sendTeamMessage);
  app.get('/api/message/team', signedIn, chat.getTeamHistory);
}
