import type { AppContainer } from '../../app/src/appContainer.ts';
import { registerAccount } from './accounts.ts';
import { type PoolFront, startPoolFront } from './devices/poolFront.ts';

/** Lets a test's own server share a folder under another account, so that it stands in for a second desktop. */
export async function sharePool(container: AppContainer, url: string, folder: string): Promise<PoolFront> {
  const { id } = await registerAccount(url, 'gallery@example.com');
  const host = container.resolve('mediaServerHostService');
  await host.setPoolPath(folder, id);
  const { token } = await host.start(id);
  return startPoolFront({ url, token });
}
