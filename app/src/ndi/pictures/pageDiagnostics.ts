import { asText, isRecord } from '../../utils/looseValues.ts';
import type { EngineCore, NdiDiagnostic } from '../EngineCore.ts';
import { parsePlaybackFrameRate } from '../media.ts';
import { clearMediaEndTimer } from '../mediaEndTimers.ts';
import type { NdiOutput } from '../outputs.ts';
import { handleVideoSyncSample } from '../playback/syncSamples.ts';
import { applyCaptureFrameRate } from './pacing.ts';

const RENDER_DIAGNOSTIC_PREFIX = '[Torva Diagnostic] ';

/** Render pages speak to the engine through their console: one JSON object a line, behind the prefix. */
export function readPageLine(core: EngineCore, output: NdiOutput, line: string): void {
  if (!line.startsWith(RENDER_DIAGNOSTIC_PREFIX)) return;
  const message = parse(line.slice(RENDER_DIAGNOSTIC_PREFIX.length));
  if (!message) return;
  const itemId = asText(message.sourceId);
  if (message.kind === 'playback-ended') playbackEnded(core, output, itemId);
  else if (message.kind === 'source-frame-rate') sourceFrameRate(core, output, itemId, message);
  else if (message.kind === 'video-sync-sample') handleVideoSyncSample(core, output, message);
  else pageDiagnostic(core, output, message);
}

function parse(text: string): Record<string, unknown> | null {
  try {
    const value: unknown = JSON.parse(text);
    return isRecord(value) ? value : null;
  } catch {
    return null;
  }
}

function playbackEnded(core: EngineCore, output: NdiOutput, itemId: string): void {
  if (!output.mediaSourceIds.delete(itemId)) return;
  clearMediaEndTimer(output, itemId);
  output.mediaCommands.delete(itemId);
  output.naturallyEnded.add(itemId);
  output.sound.sources.get(itemId)?.stop();
  applyCaptureFrameRate(core, output);
}

function sourceFrameRate(core: EngineCore, output: NdiOutput, itemId: string, message: Record<string, unknown>): void {
  const entry = output.mediaCommands.get(itemId);
  const sourceFps = parsePlaybackFrameRate(message.sourceFps);
  if (!entry || sourceFps === null) return;
  entry.sourceFrameRate = sourceFps;
  if (entry.sourceFrameRateReported) return;
  entry.sourceFrameRateReported = true;
  const name = asText(message.sourceName) || entry.command.name || 'Video';
  core.diagnose({
    level: 'info',
    area: 'Media playback',
    code: 'VIDEO_SOURCE_FRAME_RATE',
    title: 'Source frame rate detected',
    message: `${name} is ${sourceFps} fps and is delivered on the ${output.pace.setRate} fps NDI output.`,
    details: { output: output.id, sourceFps, ndiOutputFps: output.pace.setRate },
  });
}

function pageDiagnostic(core: EngineCore, output: NdiOutput, message: Record<string, unknown>): void {
  core.diagnose({
    ...(message as unknown as NdiDiagnostic),
    area: asText(message.area) || (output.id === 'render2' ? 'Render 2' : 'Render 1'),
    details: { ...(isRecord(message.details) ? message.details : {}), output: output.id },
  });
}
