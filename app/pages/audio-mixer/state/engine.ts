import type { DesktopBridge } from '../../../page-bridge.ts';
import type { NdiStatus } from '../../../shared/outputs.ts';
import { sleep } from '../../shared/sleep.ts';
import { createStore } from '../../shared/store.ts';

/** What the outputs tell of their sound, and the last thing that they refused. */
export const engine = createStore<{ status: NdiStatus | null; refusal: string | null }>({
  status: null,
  refusal: null,
});

const LOOK_MS = 200;

/** The status comes by itself once a second, too seldom for a meter. */
export async function followEngine(desktop: DesktopBridge): Promise<never> {
  desktop.onNdiStatus((status) => engine.set({ status }));
  for (;;) {
    await desktop.getNdiStatus().then(
      (status) => engine.set({ status }),
      () => {}, // the desktop is just ending
    );
    await sleep(LOOK_MS);
  }
}

/** A refusal stands at the foot until the next request works. */
export async function ask(what: string, request: () => Promise<unknown>): Promise<void> {
  try {
    await request();
    engine.set({ refusal: null });
  } catch (error) {
    engine.set({ refusal: `${what}: ${error instanceof Error ? error.message : error}` });
  }
}
