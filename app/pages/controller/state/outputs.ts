/*
 * Keeps the latest status that the desktop tells of its outputs, and switches test pictures off
 * when a graphic is on air on their output or the outputs are cleared. followOutputs sets up the
 * listening and also turns a broken stream into a notice. In a plain browser it does nothing.
 */
import { desktop, type NdiStatus } from '../../shared/desktop.ts';
import { createStore } from '../../shared/store.ts';
import { type Air, OUTPUTS, type Output } from '../model/air.ts';
import { testPicturesIn } from '../model/scene.ts';
import { attempt, desk } from './desk.ts';

/** What the desktop tells of its outputs; nothing in a plain browser. */
export const outputs = createStore<{ status: NdiStatus | null }>({ status: null });

export const healthOf = ({ status }: { status: NdiStatus | null }, output: Output) =>
  status?.outputs[`render${output}`];

export const isOnAir = (air: Air, output: Output) => [...air.values()].some((item) => item.outputs.includes(output));

export const showTestPicture = (output: Output, enabled: boolean) =>
  attempt('The test picture did not change', () =>
    desktop!.controlNdiTestPattern({ outputId: `render${output}`, enabled }),
  );

export function followOutputs(): void {
  if (!desktop) return;
  const keep = (status: NdiStatus) => outputs.set({ status });
  void desktop.getNdiStatus().then(keep);
  desktop.onNdiStatus(keep);
  let stream = '';
  desktop.onRtmpStatus(({ state, message }) => {
    // Only the step into an error is told: two errors in a row give one notice, but with another
    // state between them they give two.
    if (state === 'error' && stream !== 'error') {
      desk.set({ notice: { text: `The stream broke off: ${message}`, problem: true } });
    }
    stream = state;
  });
  let before = desk.get().air;
  desk.subscribe(() => {
    const { air } = desk.get();
    // The desk also changes for other reasons, such as a selection; only a new air map calls for a
    // look at the outputs.
    if (air !== before) uncover(air);
    before = air;
  });
}

/** Whoever cleared the outputs, the test picture goes with the graphics. */
export function hideTestPictures(): void {
  if (desktop) for (const output of testPicturesIn(desk.get())) void showTestPicture(output, false);
}

/** The test picture makes room for the first graphic. */
function uncover(air: Air): void {
  for (const output of OUTPUTS) {
    // Until the first status has come, healthOf gives undefined and nothing is sent.
    if (isOnAir(air, output) && healthOf(outputs.get(), output)?.testPatternActive) void showTestPicture(output, false);
  }
}
