import { once } from 'node:events';
import { mock } from 'node:test';
import { ownHome } from './ownHome.ts';
import { neverGiveUp } from './patience.ts';

/** What an operator on air waits for a source is the shortest. */
const SHORTEST_PATIENCE_MS = 2000;

/** A desktop's whole server in the test's own process, with a home of its own. It logs nothing, and has time. */
export async function openServerHere() {
  const home = ownHome();
  neverGiveUp({ mock }, SHORTEST_PATIENCE_MS);
  for (const level of ['log', 'warn', 'error'] as const) mock.method(console, level, () => {});
  const { server, container, closeServer, io } = await import('../../app/server.ts');
  const { portOf } = await import('../../app/src/listening.ts');
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const close = async () => {
    io.close();
    await closeServer();
  };
  return { home, server, container, url: `http://127.0.0.1:${portOf(server)}`, close };
}
