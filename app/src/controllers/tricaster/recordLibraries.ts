/*
 * Serves what only record libraries offer: reviewing a certificate, locking the route for a
 * broadcast, and reading or changing tags and collections. Handlers resolve a connection the user
 * owns and leave the work to the library service. Those that change tags or collections announce
 * it to the owner's pages afterwards, so a failed change is not announced.
 */
import type { Request } from 'express';
import type { RecordRoute } from '../../../shared/recordLibrary.ts';
import { recordLibraries } from '../../services/media/sources/recordLibrary.ts';
import { inspectCertificate } from '../../services/recordLibrary/certificates.ts';
import { libraryAddress, readable } from '../../services/recordLibrary/enteredSettings.ts';
import { sourceTypeOf } from '../../services/switchers/sourceTypes.ts';
import type { TricasterConnection } from '../../services/switchers/TricasterConnectionService.ts';
import { refusal } from '../../utils/errors.ts';
import { recordFromJson } from '../../utils/looseValues.ts';
import { bodyOf } from '../answers.ts';
import { proxying } from './failures.ts';
import { mediaPathIn } from './mediaPathIn.ts';
import type { TricasterConnectionController } from './TricasterConnectionController.ts';

/** What only record libraries have: certificates to approve, a second address, and tags and collections of their own. */
export function recordLibraryRoutes(sources: TricasterConnectionController) {
  const { service, copies } = sources;

  // Ownership is checked before the type, so a stranger's connection fails in the first step.
  function ownedLibrary(request: Request): TricasterConnection {
    const connection = sources.getOwnedConnection(request);
    if (sourceTypeOf(connection) === 'record_library') return connection;
    throw refusal('A Record library is required');
  }

  return {
    inspectRecordCertificate: proxying('Could not inspect server certificate', async (request, response) => {
      const { url: entered, connectionId } = bodyOf(request);
      const url = libraryAddress(entered);
      // Without a connectionId, as when a library is first added, there is nothing to compare: the
      // fingerprint is told, and matchesApproved and changed are both false.
      const stored = connectionId ? sources.getOwnedConnection(request, connectionId) : undefined;
      const fingerprint = await inspectCertificate(url);
      const known = stored && readable(stored);
      // Each address has its own approval. The stored main address is compared with the first
      // fingerprint, the second address with the second, and any other address with none.
      const approved = url === stored?.url ? known?.fingerprint : url === known?.vpnUrl && known.vpnFingerprint;
      const matchesApproved = fingerprint === approved;
      // A certificate counts as changed only if one was approved before for this address;
      // otherwise it is merely unapproved.
      response.json({ success: true, fingerprint, matchesApproved, changed: Boolean(approved) && !matchesApproved });
    }),

    recordRouteLock: proxying('Could not change the Record broadcast route lock', (request, response) => {
      const connection = sources.getOwnedConnection(request);
      const { locked } = bodyOf(request);
      // Credentials that cannot be read give no second address and are refused here too. The state
      // must be a real boolean, so "false" is not taken for a wish.
      if (!readable(connection)?.vpnUrl || typeof locked !== 'boolean') {
        throw refusal('A dual-address Record library and a lock state are required');
      }
      // Only unlocking has to wait until no playout is running; locking is possible at any time.
      if (!locked && copies.playouts > 0) throw refusal('Stop playback before unlocking the broadcast route', 409);
      // Keeps the other stored settings and replaces only the locked route, with null for none. It
      // throws when nothing was saved, so the lock is not reported as set.
      const persist = (lockedRoute: RecordRoute | null) => {
        const auth = JSON.stringify({ ...recordFromJson(connection.auth), lockedRoute });
        if (!service.updateConnectionAuth(connection.id, auth)) {
          throw new Error('Could not save the broadcast route lock');
        }
      };
      // The result goes into the answer without await, so setRouteLock has to work synchronously;
      // a promise would be sent as an empty object.
      response.json({ success: true, recordRoute: recordLibraries.setRouteLock(connection, locked, persist) });
    }),

    recordMetadata: proxying('Record metadata operation failed', async (request, response) => {
      const connection = ownedLibrary(request);
      const details = await recordLibraries.mediaDetails(connection, mediaPathIn(request.query));
      response.json({ success: true, ...details });
    }),

    changeRecordTags: proxying('Record metadata operation failed', async (request, response) => {
      const connection = ownedLibrary(request);
      const { tags, expectedTags } = bodyOf(request);
      const path = mediaPathIn(bodyOf(request));
      // The expected tags are what the page last saw; if they no longer hold, the change is
      // refused instead of overwriting another's.
      await recordLibraries.updateTags(connection, path, tags, expectedTags);
      sources.emitLibraryChanged(connection.user_id, { action: 'metadata', connectionId: connection.id, path });
      response.json({ success: true });
    }),

    recordCollections: proxying('Record collection operation failed', async (request, response) => {
      response.json({ success: true, collections: await recordLibraries.collections(ownedLibrary(request)) });
    }),

    addToRecordCollection: proxying('Record collection operation failed', async (request, response) => {
      const connection = ownedLibrary(request);
      const path = mediaPathIn(bodyOf(request));
      await recordLibraries.addToCollection(connection, path, bodyOf(request).collectionId);
      sources.emitLibraryChanged(connection.user_id, { action: 'metadata', connectionId: connection.id, path });
      response.json({ success: true });
    }),
  };
}
