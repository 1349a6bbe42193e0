/*
 * Turns what the engine emits into entries of the operator's diagnostics. Errors are logged and
 * stored at once, and so are findings that aren't about speed. A finding about speed first waits
 * for a reading of the computer's resources, and its stored entry may then be followed by a list
 * of processes that refers back to it. The process ids that `diagnoseRarely` adds to a finding
 * become the roles under which both readings know the engine's processes. The only state is the
 * time of the last process list, shared by all outputs.
 */
import { messageOf, type SerializedError } from '../utils/errors.ts';
import type { DesktopShell, ProcessRoles } from './desktopShell.ts';
import type { NdiDiagnostic } from './EngineCore.ts';

const PROCESS_SNAPSHOT_INTERVAL_MS = 15_000;

/** Brings what the engine finds among the operator's diagnostics. */
export class EngineReports {
  private lastProcessSnapshotAt = Number.NEGATIVE_INFINITY;

  constructor(private readonly shell: DesktopShell) {}

  /** What went wrong in the engine. */
  storeError({ scope, error }: { scope: string; error: SerializedError }): void {
    this.shell.log.warn('[NDI] Native service reported an error', { scope, error });
    this.shell.appendDiagnosticEntry({
      level: 'error',
      area: 'NDI output',
      code: error.code || 'NDI_SERVICE_ERROR',
      title: 'NDI output reported an error',
      message: error.message || 'The NDI output encountered an unexpected error.',
      suggestion: 'Check the affected Render output and retry the media item. Copy this log if the problem returns.',
      details: { scope },
    });
  }

  /** Findings about speed come with what the computer was doing at that moment. */
  async storeDiagnostic(diagnostic: NdiDiagnostic): Promise<void> {
    const { appendDiagnosticEntry, hostResourceSnapshot } = this.shell;
    // `NDI_AUDIO_SENDER_DROP` goes on to the readings below; a code such as `OTHER` is stored
    // here, before anything is awaited.
    if (!/^NDI_(AUDIO|ADAPTIVE)_/.test(diagnostic.code)) {
      // Taken out of the shell, the function has lost its `this`, so `call` gives it back.
      appendDiagnosticEntry.call(this.shell, diagnostic);
      return;
    }
    const roles = processRoles(diagnostic.details);
    // A reading that fails leaves its message in the details instead, so the finding is stored
    // either way.
    const resources = await hostResourceSnapshot.call(this.shell, roles).then(
      (systemResources) => ({ systemResources }),
      (error) => ({ systemResourcesError: messageOf(error) }),
    );
    const entry = this.shell.appendDiagnosticEntry({ ...diagnostic, details: { ...diagnostic.details, ...resources } });
    // Without a stored entry there is no id for a process list to refer to.
    if (entry) await this.storeProcesses(diagnostic.code, entry, roles);
  }

  private async storeProcesses(
    triggerCode: string,
    trigger: { id: string; timestamp: string },
    roles: ProcessRoles,
  ): Promise<void> {
    // Minus infinity as the start value lets the first list through.
    if (performance.now() - this.lastProcessSnapshotAt < PROCESS_SNAPSHOT_INTERVAL_MS) return;
    // Set before the wait, so findings that arrive while the list is made don't start another. A
    // failed attempt uses up the interval too.
    this.lastProcessSnapshotAt = performance.now();
    const about = { triggerDiagnosticId: trigger.id, triggerCode };
    const area = 'NDI performance';
    try {
      const snapshot = await this.shell.systemProcessSnapshot(roles);
      this.shell.appendDiagnosticEntry({
        level: 'info',
        area,
        code: 'NDI_SYSTEM_PROCESS_SNAPSHOT',
        title: 'System processes at NDI performance warning',
        message: `Top CPU processes sampled after ${triggerCode}.`,
        details: { ...about, triggerTimestamp: trigger.timestamp, ...snapshot },
      });
    } catch (error) {
      this.shell.appendDiagnosticEntry({
        level: 'warning',
        area,
        code: 'NDI_SYSTEM_PROCESS_SNAPSHOT_FAILED',
        title: 'Could not sample system processes',
        message: messageOf(error),
        details: about,
      });
    }
  }
}

function processRoles(details: Record<string, unknown>): ProcessRoles {
  const roles: ProcessRoles = new Map([[process.pid, 'app-main']]);
  const add = (pid: unknown, role: string) => {
    // An id of null, as for an output without a window, is left out.
    if (typeof pid === 'number') roles.set(pid, role);
  };
  add(details.senderWorkerPid, 'ndi-sender');
  // Details with the output `render1` give the role `render-render1`.
  add(details.renderProcessId, `render-${details.output ?? 'unknown'}`);
  return roles;
}
