import type { EngineCore } from './EngineCore.ts';
import type { NdiOutput } from './outputs.ts';
import { createRenderWindow, dropWindow, windowFailed } from './pictures/renderWindows.ts';
import { runVideoLoop } from './pictures/videoLoop.ts';
import type { SenderSupervisor } from './sender/SenderSupervisor.ts';
import { runAudioLoop } from './sound/audioBus.ts';

/** Starts the two clocks of an output and opens its page. A page that fails is opened again by itself. */
export async function startOutput(core: EngineCore, output: NdiOutput, sender: SenderSupervisor): Promise<void> {
  output.active = true;
  output.timeline.restart();
  output.loops = [
    runVideoLoop(core, output, (...frame) => sender.sendVideo(...frame)),
    runAudioLoop(core, output, (...block) => sender.sendAudio(...block)),
  ];
  try {
    await createRenderWindow(core, output);
  } catch (error) {
    windowFailed(core, output, error, 'NDI_RENDER_WINDOW_FAILED');
  }
}

export async function stopOutput(output: NdiOutput): Promise<void> {
  output.active = false;
  for (const item of [...output.items.values()]) item.forget();
  output.sound.stop();
  dropWindow(output);
  await loopsEnded(output);
  output.picture.forget();
  output.sending.end();
  output.pace.paintAt(0);
}

/** The loops pause on timers that don't hold the process; while they are waited for, something has to. */
async function loopsEnded(output: NdiOutput): Promise<void> {
  const hold = setInterval(() => {}, 1000);
  await Promise.allSettled(output.loops);
  clearInterval(hold);
  output.loops = [];
}
