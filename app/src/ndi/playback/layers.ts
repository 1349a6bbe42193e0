import { setTimeout as pause } from 'node:timers/promises';
import type { ClipEnd } from '../../../shared/media.ts';
import { messageOf } from '../../utils/errors.ts';
import type { EngineCore } from '../EngineCore.ts';
import type { NdiOutput } from '../outputs.ts';
import { capturePaint } from '../pictures/capture.ts';

const FADE_MS = 1000;
const REPAINT_MS = 50;

/** Asks the output's page for something; a page that doesn't know the hook gives nothing. */
export async function askPage(output: NdiOutput, script: string): Promise<unknown> {
  const { window } = output;
  return window && !window.destroyed ? window.run(script) : undefined;
}

const called = (hook: string, ...given: unknown[]) =>
  `globalThis.__torva${hook}?.(${given.map((value) => JSON.stringify(value)).join(', ')})`;

/** So much later a picture that the page has is on the output: about a frame. */
export const paintingMs = ({ pace }: NdiOutput): number => 1000 / (pace.paintRate || pace.setRate);

/** Whether the clip's own sound is heard on this computer. */
export const localAudioScript = (id: string, on: boolean): string => called('SetNdiVideoLocalAudio', id, on);

/** True once the clip's first picture is seen. */
export const startScript = (id: string): string => called('StartNdiVideo', id);

export function setLocalAudio(output: NdiOutput, id: string, on: boolean): void {
  askPage(output, localAudioScript(id, on)).catch(() => {});
}

/** Operators hear of a clip's trouble from its page; it follows the clip's name. */
export function tellTrouble(output: NdiOutput, id: string, trouble: string): void {
  askPage(output, called('TellTrouble', id, trouble)).catch(() => {});
}

/** Takes a clip's picture out with a fade. */
export const fadeOutLayer = (core: EngineCore, output: NdiOutput, id: string): Promise<void> =>
  takeAway(core, output, id, `${called('FadeOutNdiVideoAudio', id, FADE_MS)} ?? ${called('RemoveNdiVideo', id)}`);

/** Takes it away at once; its page tells controllers why. */
export const removeLayer = (core: EngineCore, output: NdiOutput, id: string, why: ClipEnd): Promise<void> =>
  takeAway(core, output, id, called('RemoveNdiVideo', id, why));

/** Sends out what is there without it: an empty page may paint nothing by itself. */
async function takeAway(core: EngineCore, output: NdiOutput, id: string, script: string): Promise<void> {
  const page = output.window;
  try {
    await askPage(output, script);
    await pause(REPAINT_MS, undefined, { ref: false });
    if (!page || page.destroyed || !output.active || output.window !== page) return;
    const picture = await page.capture();
    if (output.active && output.window === page) capturePaint(core, output, picture);
  } catch (error) {
    if (!output.active || page?.destroyed) return;
    const details = { output: output.id, source: id, message: messageOf(error) };
    core.logger.warn?.('[NDI] Could not refresh output after media ended', details);
  }
}
