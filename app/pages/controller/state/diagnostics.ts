import type { Trouble } from '../../../shared/show.ts';
import { desktop } from '../../shared/desktop.ts';
import { attempt } from '../../shared/notices.ts';
import { createStore } from '../../shared/store.ts';

/** The last error that reached the desktop's diagnostics, or that the server told, and was not looked at. */
export const diagnostics = createStore<{ error: Trouble | null }>({ error: null });

export const forgetError = () => diagnostics.set({ error: null });

let told: string | undefined;

/** The server tells it again and again, and whoever has dismissed it knows it. */
export function tellTrouble(trouble: Trouble | null): void {
  if (trouble && trouble.title !== told) diagnostics.set({ error: trouble });
  told = trouble?.title;
}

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
