import type { DesktopBridge } from '../../page-bridge.ts';
import type { NdiBufferSettings, NdiStatus } from '../../shared/outputs.ts';
import { inOrder } from './inOrder.ts';
import { readKept, writeKept } from './kept.ts';

/** The engine forgets with the desktop what the mixer set; this computer's browser keeps it. */
const SETTINGS = 'torva-output-settings';
const HEARD_HERE = 'torva-clips-heard-here';

/** Frame rates and buffers as they are in force; nothing while there are no outputs. */
export function settingsIn({ outputs }: NdiStatus): NdiBufferSettings | null {
  const first = outputs.render1;
  if (!first) return null;
  const { bufferMode: mode, adaptiveBuffering: adaptive, targetBufferMs } = first;
  const each = Object.entries(outputs).map(([id, output]) => {
    const { configuredFrameRate: fps, videoBufferMs, configuredAudioBufferMs: audioBufferMs } = output;
    return [id, { fps, videoBufferMs, audioBufferMs }];
  });
  return { mode, adaptive, targetBufferMs, outputs: Object.fromEntries(each) };
}

const road = inOrder();

/**
 * Whatever is missing in the settings goes back to what it was at first, so it is always all of them. Each change builds
 * on the one before, which a page may not have heard of yet.
 */
export const changeSettings = (
  desktop: DesktopBridge,
  change: (inForce: NdiBufferSettings) => NdiBufferSettings,
): Promise<void> =>
  road(async () => {
    const inForce = settingsIn(await desktop.getNdiStatus());
    if (inForce) writeKept(SETTINGS, await desktop.setNdiBufferSettings(change(inForce)));
  });

export const areClipsHeardHere = () => localStorage.getItem(HEARD_HERE) === 'true';

export async function hearClipsHere(desktop: DesktopBridge, isHeard: boolean): Promise<void> {
  await desktop.setNdiLocalAudioEnabled(isHeard);
  localStorage.setItem(HEARD_HERE, String(isHeard));
}

/** Outputs that have begun anew get what was set for the ones before. */
export async function restoreSettings(desktop: DesktopBridge, status: NdiStatus): Promise<void> {
  const kept = readKept<NdiBufferSettings>(SETTINGS);
  const now = settingsIn(status);
  if (kept && now && !isSame(kept, now)) await desktop.setNdiBufferSettings(kept);
  if (areClipsHeardHere()) await desktop.setNdiLocalAudioEnabled(true);
}

const isSame = (one: NdiBufferSettings, other: NdiBufferSettings) =>
  one.mode === other.mode &&
  one.adaptive === other.adaptive &&
  one.targetBufferMs === other.targetBufferMs &&
  Object.entries(one.outputs).every(([id, { fps, videoBufferMs, audioBufferMs }]) => {
    const output = other.outputs[id];
    return output?.fps === fps && output.videoBufferMs === videoBufferMs && output.audioBufferMs === audioBufferMs;
  });
