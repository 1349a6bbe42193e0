import { buildTricasterNetworkDiagnostic } from '../../services/switchers/networkDiagnostics.ts';
import { isRefusal, messageOf } from '../../utils/errors.ts';
import { type Handler, plainly, telling } from '../answers.ts';

/** A page asks a device that is away until it is back: that it fails as before is no news. */
let lastFailure = '';

/** A handler whose failures are answered like those of all media sources: a device that is away with a hint. */
export const proxying = (fallback: string, handle: Handler, tag = 'Proxy') =>
  telling(
    {
      tell: (error) => buildTricasterNetworkDiagnostic(error) ?? plainly(error, fallback),
      log: (error) => report(error, `[TricasterConnectionController] ${tag} error:`),
    },
    handle,
  );

function report(error: unknown, tag: string): void {
  const diagnostic = buildTricasterNetworkDiagnostic(error);
  if (diagnostic) {
    console.warn('[TricasterConnectionController] Network diagnostic:', diagnostic.body);
    return;
  }
  const failure = `${tag} ${messageOf(error)}`;
  if (isRefusal(error) || failure === lastFailure) return;
  console.error(tag, error);
  lastFailure = failure;
}
