import { clockNow } from '../clock.ts';
import type { EngineCore } from '../EngineCore.ts';
import { musicOn } from '../music/musicOn.ts';
import type { NdiOutput } from '../outputs.ts';
import type { MediaSound } from './MediaSound.ts';

/** Every two seconds: a sound whose decoder hangs gets a new one. Music notices a break by itself. */
export function checkAudioSources(core: EngineCore): void {
  for (const output of core.allOutputs) {
    if (!output.active) continue;
    for (const item of [...output.items.values()]) item.checkSound();
    for (const { decoded, entry } of musicOn(output) as MediaSound[]) {
      // one that never gave anything ends by it: a source that hangs holds up one track, not the list
      if (decoded.isDecoding && decoded.isStalled(clockNow(), entry.at)) decoded.giveUpStream();
    }
  }
}

export function tellRestart(core: EngineCore, output: NdiOutput, source: string): void {
  core.diagnoseRarely(output, {
    level: 'warning',
    area: 'Media playback',
    code: 'MEDIA_AUDIO_RESTARTED',
    title: 'A sound broke off',
    message: `The sound of ${source} broke off on ${output.id} and was started again.`,
    suggestion: 'Check that the media file is still available.',
    details: { output: output.id, source },
  });
}
