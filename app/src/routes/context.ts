import type { Express } from 'express';
import type { Server as SocketServer } from 'socket.io';
import type { AppContainer } from '../appContainer.ts';
import type { AuthMiddleware } from '../middleware/AuthMiddleware.ts';
import type { SocketHandler } from '../socket/SocketHandler.ts';

/** What the routes of an area are built from. */
export interface ServerContext {
  app: Express;
  io: SocketServer;
  container: AppContainer;
  hub: SocketHandler;
  auth: AuthMiddleware;
}
