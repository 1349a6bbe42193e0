/*
 * Puts each streaming request through the same steps: find the caller's connection, insist that it
 * is a TriCaster, run one operation, note the contact, and answer with success plus what the
 * operation returned. Errors thrown in these steps become JSON with a status, a code and a text.
 * The connection is looked up before them, so a failed lookup is left to proxying.
 */
import type { Request } from 'express';
import { failureText } from '../../services/switchers/networkDiagnostics.ts';
import {
  streamingError,
  type TriCasterStreamingService,
  validateConfiguration,
} from '../../services/switchers/TriCasterStreamingService.ts';
import type { TricasterConnection } from '../../services/switchers/TricasterConnectionService.ts';
import { codeOf, isRefusal } from '../../utils/errors.ts';
import { bodyOf, statusOf, type Told, telling } from '../answers.ts';
import { proxying } from './failures.ts';
import type { TricasterConnectionController } from './TricasterConnectionController.ts';

type Operation = (connection: TricasterConnection, request: Request) => object | Promise<object>;

/** The stream that a TriCaster sends out by itself. */
export function streamingRoutes(sources: TricasterConnectionController, streaming: TriCasterStreamingService) {
  const answering = (operate: Operation) =>
    proxying('TriCaster streaming request failed', (request, ...rest) => {
      const connection = sources.getOwnedConnection(request);
      const operating = telling({ tell, log }, async (_request, response) => {
        // A connection without a source type is refused here too; letter case doesn't matter.
        if (connection.source_type?.toLowerCase() !== 'tricaster') {
          throw streamingError('Streaming Manager requires a TriCaster connection.', 'TRICASTER_MODEL_UNSUPPORTED');
        }
        const result = await operate(connection, request);
        // Reached only when the operation has succeeded, so a failed request leaves the last
        // contact as it was.
        sources.service.updateLastConnected(connection.id);
        response.json({ success: true, ...result });
      });
      return operating(request, ...rest);
    });

  return {
    list: answering((connection) => streaming.getStreamingConfigurations(connection)),
    /** Reads or deletes one. */
    one: answering(() => streaming.refuseConfiguration()),
    /** Adds or changes one. */
    save: answering((_connection, request) => {
      // Comes before the refusal, so an error thrown for a bad body is answered in its place. A
      // body that passes still ends in the refusal.
      validateConfiguration(request.body);
      return streaming.refuseConfiguration();
    }),
    selectPreset: answering((connection, request) => streaming.selectStreamingPreset(connection, bodyOf(request))),
    setActive: answering((connection, request) =>
      streaming.setStreamingActive(connection, bodyOf(request).active === true),
    ),
  };
}

/** The page tells apart by its code what a device can't do. */
function tell(error: unknown): Told {
  // An error that brings neither code nor status is answered as TRICASTER_STREAMING_ERROR with
  // 500.
  const code = codeOf(error) ?? 'TRICASTER_STREAMING_ERROR';
  return { status: statusOf(error) ?? 500, body: { success: false, code, error: failureText(error) } };
}

function log(error: unknown): void {
  // Refusals are ordinary answers to the page and stay out of the log.
  if (!isRefusal(error)) console.warn('[TriCaster streaming]', error);
}
