import { isDesktopRuntime } from '../config/index.ts';
import type { ServerContext } from './context.ts';

export function registerMusicNetwork({ app }: ServerContext): void {
  app.use('/api/music-network', (_request, response, next) => {
    if (isDesktopRuntime()) next();
    else response.status(404).json({ error: 'LAN music access requires Torva Desktop' });
  });
}
