import { EventEmitter } from 'node:events';
import { EngineCore, type NdiDiagnostic, type NdiEvents } from '../../app/src/ndi/EngineCore.ts';
import { type NdiServiceOptions, resolveSettings } from '../../app/src/ndi/settings.ts';

/** The engine's shared state alone, with what it would tell the desktop. */
export function engineCore(options: NdiServiceOptions = {}) {
  const events = new EventEmitter<NdiEvents>();
  const diagnostics: NdiDiagnostic[] = [];
  events.on('diagnostic', (diagnostic) => diagnostics.push(diagnostic));
  return { core: new EngineCore(resolveSettings(options), {}, undefined, events), diagnostics };
}
