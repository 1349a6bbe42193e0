import { request } from '../../shared/api.ts';
import { sleep } from '../../shared/sleep.ts';
import { desk } from './desk.ts';

const LOOK_MS = 1000;
/** A server that needs longer than this for a single word is no help in a show. */
const SERVER_PATIENCE_MS = 2000;

/**
 * Keeps asking whether the server still answers: one that hangs doesn't close its event channel. `onFound` is for the
 * first answer after a silence, `onThere` for each.
 */
export async function watchContact(onFound: () => unknown, onThere: () => unknown): Promise<never> {
  let before = false;
  for (;;) {
    const contact = await request('/api/version', { timeout: SERVER_PATIENCE_MS }).then(
      () => true,
      () => false,
    );
    if (contact !== desk.get().contact) desk.set({ contact });
    document.documentElement.classList.toggle('lost', !contact);
    if (contact && !before) onFound();
    if (contact) onThere();
    before = contact;
    await sleep(LOOK_MS);
  }
}
