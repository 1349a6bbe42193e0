import { buildTricasterNetworkDiagnostic } from '../../services/switchers/networkDiagnostics.ts';
import { type Handler, plainly, telling } from '../answers.ts';

/** A handler whose failures are answered like those of all media sources: a device that is away with a hint. */
export const proxying = (fallback: string, handle: Handler) =>
  telling((error) => buildTricasterNetworkDiagnostic(error) ?? plainly(error, fallback), handle);
