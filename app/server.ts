import './src/config/environmentFile.ts';
import { existsSync, realpathSync } from 'node:fs';
import { createServer, type Server as HttpServer } from 'node:http';
import { join } from 'node:path';
import express from 'express';
import { Server as SocketServer } from 'socket.io';
import { answerInTurn } from './src/answerInTurn.ts';
import type { Services } from './src/appContainer.ts';
import * as browserFrames from './src/browser/frames.ts';
import { closerOf } from './src/closing.ts';
import { config, isDesktopRuntime } from './src/config/index.ts';
import { Container } from './src/container.ts';
import { limitConnections, limitRequestsAtOnce } from './src/limitConnections.ts';
import { openDoors, portOf } from './src/listening.ts';
import { useMiddlewareChain } from './src/middleware/chain.ts';
import { endWithin } from './src/platform/endWithin.ts';
import { registerServices } from './src/register.ts';
import { registerRoutes } from './src/routes/index.ts';
import { SocketHandler } from './src/socket/SocketHandler.ts';
import { KeptShow } from './src/socket/shows/KeptShow.ts';
import { startTheRestAfterTheFirstAnswer } from './src/startTheRest.ts';
import { messageOf } from './src/utils/errors.ts';
import { outliveTerminal } from './src/utils/outliveTerminal.ts';
import { kalvoOrigin } from './src/website/kalvoOrigin.ts';
import { preparePages } from './src/website/preparePages.ts';

/** The hub joins last: it is built from the others. */
export const container = new Container<Services & { socketHandler: SocketHandler }>();
registerServices(container);
container.resolve('database');
container.resolve('passportConfig').initialize();

export const app = express();
app.set('trust proxy', 'loopback');
preparePages(app, { kalvoEnabled: kalvoOrigin !== undefined });

export const server = createServer(app);
// A film takes longer to upload than the five minutes that Node gives a request.
server.requestTimeout = 0;
// Proxies use a connection again for a minute; one that ends here at that moment takes their request with it.
server.keepAliveTimeout = 75_000;
container.register('httpServer', () => server);
const closeConnections = closerOf(server);
// The hosted service's visitors all come through its proxy.
if (isDesktopRuntime()) limitConnections(server);
export const io = new SocketServer(server, config.socketio);
browserFrames.serve(server);
answerInTurn(server);
limitRequestsAtOnce(server);
startTheRestAfterTheFirstAnswer(server, container.resolve('database'));

const hub = new SocketHandler(io, container, app);
hub.setupHandlers();
container.register('socketHandler', () => hub);
container.resolve('teamService').setSocketHandler(hub);
const keptShow = isDesktopRuntime() ? new KeptShow(hub, join(config.paths.data, 'show-on-air')) : null;

useMiddlewareChain(app, container);
registerRoutes({ app, io, container, hub, auth: container.resolve('authMiddleware') });

/** Node makes these threads before any of our code runs. */
const FEW_THREADS =
  '[Torva] Only four threads read files: a few folders that do not answer hold up all others. ' +
  'Start with npm start, or with node --env-file=scripts/start.env.';

/** Starts listening; after a failure (a busy port) it may be called again with another port. */
export async function startServer(options: { port?: number; host?: string } = {}): Promise<HttpServer> {
  if (server.listening) return server;
  const port = options.port || config.server.port;
  const host = options.host || config.server.host;
  await openDoors(server, port, host);
  if (!process.env.UV_THREADPOOL_SIZE) console.warn(FEW_THREADS);
  keptShow?.begin();
  hub.music.musicNetwork?.start(portOf(server));
  logServerStarted(portOf(server), host);
  return server;
}

export function logServerStarted(port: number, host: string): void {
  const rule = '='.repeat(60);
  console.log(`
${rule}
🎬 TORVA GRAPHICS SERVER
${rule}

🌐 Server: http://localhost:${port}
🔌 Bind host: ${host}
📱 App domain: ${config.domains.app}
🌍 Website domain: ${config.domains.website}
🎥 Render domain: ${config.domains.render}

${rule}
`);
}

let isClosing = false;

/** Ends the server for good: connections first, then the database. */
export async function closeServer(): Promise<void> {
  if (isClosing) return;
  isClosing = true;
  await keptShow?.end();
  hub.music.musicNetwork?.close();
  if (server.listening) await endConnections();
  container.resolve('switcherControlService').close();
  try {
    await container.resolve('database').close();
  } catch (error) {
    console.warn(`[Server] Database close skipped: ${messageOf(error)}`);
  }
  // last, as a disk that it looks through may hang
  await container.resolve('mediaCatalogService').close();
}

async function endConnections(): Promise<void> {
  browserFrames.close();
  // Pages come back at once; the channel takes nobody any more, or one of them would keep the server alive.
  io.engine.close();
  await closeConnections();
}

const LONGEST_END_MS = 10_000;

process.on('SIGTERM', async () => {
  console.log('[Server] Shutting down gracefully...');
  endWithin(LONGEST_END_MS);
  await closeServer();
  process.exit(0);
});

/** What nobody foresaw in one request is told, and does not end the shows of everybody else. */
function outliveFailures(): void {
  process.on('uncaughtException', (error) => console.error('[Server] Nobody caught this:', error));
}

const entry = process.argv[1] ?? '';
if (existsSync(entry) && realpathSync(entry) === import.meta.filename) {
  outliveTerminal();
  startServer().then(outliveFailures, (error) => {
    console.error('[Server] Failed to start:', error);
    process.exit(1);
  });
}
