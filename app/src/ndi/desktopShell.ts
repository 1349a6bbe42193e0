import type { OutputStates } from '../../shared/show.ts';
import type { DesktopPlatform, DesktopWindow, Sender } from '../platform/DesktopPlatform.ts';
import type { NdiDiagnostic } from './EngineCore.ts';

type Log = (message: string, details?: unknown) => void;

/** What the engine's bridge asks of the desktop shell. */
export interface DesktopShell {
  readonly platform: DesktopPlatform;
  readonly log: { info: Log; warn: Log; error: Log };
  serverPort(): number;
  /** Of the account that is signed in; without one the outputs stay off. */
  renderToken(): string | undefined;
  controllerWindow(): DesktopWindow | null;
  isLocalAppUrl(url: string): boolean;
  /** Throws unless the page may use the outputs. */
  assertTrustedNdiIpc(from: Sender): void;
  /** Nothing leaves this computer from these outputs. */
  noteOutputs(outputs: OutputStates): void;
  /** Stores an entry for the operator; null when it repeats the one before. */
  appendDiagnosticEntry(entry: NdiDiagnostic): { id: string; timestamp: string } | null;
  hostResourceSnapshot(roles: ProcessRoles): Promise<object>;
  systemProcessSnapshot(roles: ProcessRoles): Promise<object>;
}

/** What a process is to us, by its id. */
export type ProcessRoles = Map<number, string>;
