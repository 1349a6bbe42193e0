import type { DiagnosticEntry } from '../../../shared/diagnostics.ts';
import { desktop } from '../../shared/desktop.ts';
import { createStore } from '../../shared/store.ts';
import { attempt } from './desk.ts';

/** The last error that reached the desktop's diagnostics and was not looked at. */
export const diagnostics = createStore<{ error: DiagnosticEntry | null }>({ error: null });

export const forgetError = () => diagnostics.set({ error: null });

export function followDiagnostics(): void {
  desktop?.onDiagnosticEntry((entry) => {
    if (entry.level === 'error') diagnostics.set({ error: entry });
  });
  desktop?.onDiagnosticEntriesCleared(forgetError);
}

export function openDiagnostics(): Promise<unknown> {
  forgetError();
  return attempt('The diagnostics did not open', () => desktop!.openDiagnosticWindow());
}
