import { type Air, OUTPUTS, type Output } from '../../../../shared/air.ts';
import type { NdiStatus, RtmpStatus } from '../../../../shared/outputs.ts';
import { desktop } from '../../../shared/desktop.ts';
import { attempt, say, unsay } from '../../../shared/notices.ts';
import { restoreSettings } from '../../../shared/outputSettings.ts';
import { createStore } from '../../../shared/store.ts';
import { testPicturesIn } from '../../model/scene.ts';
import { isOnAir } from '../../model/tally.ts';
import { desk } from '../desk.ts';

/** What the desktop tells of its outputs; nothing in a plain browser. */
export const outputs = createStore<{ status: NdiStatus | null; stream: RtmpStatus | null }>({
  status: null,
  stream: null,
});

export const healthOf = ({ status }: { status: NdiStatus | null }, output: Output) =>
  status?.outputs[`render${output}`];

/** The mixer has turned off all of its sound. */
const isMuted = (output: Output) => desk.get().muted.includes(output);

/** The names of the microphones that an output's viewers hear. */
export function openMicrophones(state: { status: NdiStatus | null }, output: Output): string {
  const inputs = isMuted(output) ? [] : (healthOf(state, output)?.microphone.inputs ?? []);
  return inputs.flatMap(({ name, muted }) => (muted ? [] : name)).join(', ');
}

/** Nobody hears the music of a muted output. */
export const isMusicHeard = (output: Output) => desk.get().music[output] !== undefined && !isMuted(output);

/**
 * Whether viewers see or hear anything: graphics, clips, music or somebody at a microphone. A timeline that is running
 * counts between its rows, too.
 */
export function isAnythingOnAir(): boolean {
  const { air, runs } = desk.get();
  const isHeard = (output: Output) => isMusicHeard(output) || openMicrophones(outputs.get(), output) !== '';
  return air.size > 0 || Object.keys(runs).length > 0 || OUTPUTS.some(isHeard);
}

export function useAnythingOnAir(): boolean {
  outputs.use(isAnythingOnAir);
  return desk.use(isAnythingOnAir);
}

/** Without an opener it has a thread of its own: what keeps one of the two busy never stops the other. */
export const openMixer = () => window.open('/audio-mixer.html', '_blank', 'noopener');

export const showTestPicture = (output: Output, enabled: boolean) =>
  attempt('The test picture did not change', () =>
    desktop!.controlNdiTestPattern({ outputId: `render${output}`, enabled }),
  );

export const startOutputs = () => attempt('NDI did not start', desktop!.refreshNdiSources);

/** While its server takes nothing, the stream says so in place of "Live". */
export const isHitched = ({ state, message }: RtmpStatus) => state === 'live' && message !== 'Live';

/** What is left of a stream that broke off. */
export const forgetStream = () => attempt('The stream was not forgotten', desktop!.disconnectRtmp);

const brokeOff = ({ message }: RtmpStatus) => `The stream broke off: ${message}`;

export function followOutputs(): void {
  if (!desktop) return;
  const keep = (status: NdiStatus) => outputs.set({ status });
  void desktop.getNdiStatus().then((status) => {
    keep(status);
    void attempt('Frame rates and buffers were not restored', () => restoreSettings(desktop!, status));
  });
  desktop.onNdiStatus(keep);
  const keepStream = (stream: RtmpStatus) => {
    const [was, is] = [outputs.get().stream, stream].map((each) => each?.state === 'error' && brokeOff(each));
    outputs.set({ stream });
    if (was && !is) unsay(was);
    if (is && !was) say({ text: is, problem: true });
  };
  void desktop.getRtmpStatus().then(keepStream);
  desktop.onRtmpStatus(keepStream);
  let before = desk.get().air;
  desk.subscribe(() => {
    const { air } = desk.get();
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
    if (isOnAir(air, output) && healthOf(outputs.get(), output)?.testPatternActive) void showTestPicture(output, false);
  }
}
