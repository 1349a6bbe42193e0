import { asText, isRecord, limited } from '../../utils/looseValues.ts';
import { clockNow } from '../clock.ts';
import type { EngineCore, NdiDiagnostic } from '../EngineCore.ts';
import { type NdiMediaItem, parsePlaybackFrameRate } from '../media.ts';
import { areaOf } from '../outputIds.ts';
import type { NdiOutput } from '../outputs.ts';
import { handleVideoSyncSample } from '../playback/syncSamples.ts';

const RENDER_DIAGNOSTIC_PREFIX = '[Torva Diagnostic] ';

/** Render pages speak to the engine through their console: one JSON object a line, behind the prefix. */
export function readPageLine(core: EngineCore, output: NdiOutput, line: string): void {
  if (!line.startsWith(RENDER_DIAGNOSTIC_PREFIX)) return;
  const message = parse(line.slice(RENDER_DIAGNOSTIC_PREFIX.length));
  if (!message) return;
  const item = output.items.get(asText(message.sourceId));
  if (message.kind === 'playback-ended') endItem(item, limited(message.ago, 0, Number.MAX_VALUE, 0));
  else if (message.kind === 'source-frame-rate')
    item?.noteFrameRate(parsePlaybackFrameRate(message.sourceFps), asText(message.sourceName));
  else if (message.kind === 'video-sync-sample') handleVideoSyncSample(core, output, message);
  else pageDiagnostic(core, output, message);
}

/** What began so long ago may have been played again at the moment of its end: then the page doesn't mean this one. */
function endItem(item: NdiMediaItem | undefined, ago: number): void {
  if (item && clockNow() - ago >= item.at) item.ended();
}

function parse(text: string): Record<string, unknown> | null {
  try {
    const value: unknown = JSON.parse(text);
    return isRecord(value) ? value : null;
  } catch {
    return null;
  }
}

function pageDiagnostic(core: EngineCore, output: NdiOutput, message: Record<string, unknown>): void {
  core.diagnose({
    ...(message as unknown as NdiDiagnostic),
    area: asText(message.area) || areaOf(output.id),
    details: { ...(isRecord(message.details) ? message.details : {}), output: output.id },
  });
}
