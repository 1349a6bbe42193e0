import type { Express } from 'express';
import type { AppContainer } from '../appContainer.ts';
import type { AuthMiddleware } from '../middleware/AuthMiddleware.ts';
import type { HubServer } from '../socket/hubState.ts';
import type { SocketHandler } from '../socket/SocketHandler.ts';

/** What the routes of an area are built from. */
export interface ServerContext {
  app: Express;
  io: HubServer;
  container: AppContainer;
  hub: SocketHandler;
  auth: AuthMiddleware;
}
