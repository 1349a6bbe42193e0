/*
 * Keeps the account's stored connections through the service and answers with their public
 * settings. Create and update take the same path: read the entered fields, settle the source type,
 * turn the address into a location, add the flags, then store. Steps that touch folder rows or
 * remembered state come after the service has stored the change, so a refused request leaves them
 * alone. Update and delete first check that the connection belongs to the caller and isn't locked.
 */
import type { Request } from 'express';
import { callerOf, isLocalOperator } from '../../middleware/localOperator.ts';
import { askFiles } from '../../services/media/fileCalls.ts';
import {
  buildRecordLibraryAuth,
  type EnteredSettings,
  libraryAddress,
  readable,
} from '../../services/recordLibrary/enteredSettings.ts';
import { normalizeBaseUrl, validateLocalFolder } from '../../services/switchers/locations.ts';
import { normalizeSourceType, type SourceType, sourceTypeOf } from '../../services/switchers/sourceTypes.ts';
import type { ConnectionSettings, TricasterConnection } from '../../services/switchers/TricasterConnectionService.ts';
import { refusal } from '../../utils/errors.ts';
import { asText } from '../../utils/looseValues.ts';
import { bodyOf } from '../answers.ts';
import { proxying } from './failures.ts';
import type { TricasterConnectionController } from './TricasterConnectionController.ts';

/** The account's media sources and switchers: list, add, change, delete. */
export function connectionRoutes(sources: TricasterConnectionController) {
  const { service } = sources;
  return {
    list: proxying(
      'Failed to fetch media sources',
      (request, response) => {
        const connections = service
          .getConnections(request.user!.id)
          .map((each) => sources.publicSettingsConnection(each));
        response.json({ success: true, connections });
      },
      'List',
    ),

    create: proxying(
      'Failed to create media source',
      async (request, response) => {
        const { name, url, ...settings } = enteredIn(request);
        const sourceType = normalizeSourceType(settings.sourceType);
        const location = await locationFor(request, sourceType, url);
        // The auth is built for the location that locationFor returned, not for the address as
        // typed, so this has to come after it.
        if (sourceType === 'record_library') settings.auth = buildRecordLibraryAuth(location, settings);
        const chosen = { ...settings, chosenElsewhere: isElsewhere(request) };
        const connection = service.addConnection(request.user!.id, null, name, location, chosen);
        if (sourceType === 'local_folder') await sources.adoptRows(connection);
        response.status(201).json({ success: true, connection: sources.publicSettingsConnection(connection) });
      },
      'Create',
    ),

    update: proxying(
      'Failed to update media source',
      async (request, response) => {
        const stored = sources.getOwnedConnection(request);
        refuseLocked(stored, 'editing');
        const { name, url, ...settings } = enteredIn(request);
        const sourceType = settings.sourceType ? normalizeSourceType(settings.sourceType) : sourceTypeOf(stored);
        // Saving a folder source with its address unchanged skips locationFor. That lets somebody
        // at another computer rename it or change a flag without the 403, while a different folder
        // still has to pass the check.
        const keepsFolder = sourceType === 'local_folder' && sourceTypeOf(stored) === sourceType && url === stored.url;
        const location = keepsFolder ? stored.url : await locationFor(request, sourceType, url);
        // A record library gets its auth built with the stored connection at hand. When the type
        // changes away from one, a missing auth is filled in, so the old library's auth isn't
        // silently left out of the change.
        if (sourceType === 'record_library') settings.auth = buildRecordLibraryAuth(location, settings, stored);
        else if (sourceTypeOf(stored) === 'record_library') settings.auth ??= '';
        // The stored flags step in only for undefined: a request without useNdiVideo keeps the old
        // value, and one that sends false switches it off.
        const { useTricasterMediaPlayer = stored.use_tricaster_media_player, useNdiVideo = stored.use_ndi_video } =
          settings;
        const flags = { useTricasterMediaPlayer, useNdiVideo, chosenElsewhere: isElsewhere(request) };
        const change = { ...settings, name, url: location, sourceType, ...flags };
        // The connection can be gone by now, since checking the address may have taken a while.
        // Throwing here keeps the steps below from running for it.
        if (!service.updateConnection(stored.id, change)) throw refusal('Media source not found', 404);
        // Only a change from folder to folder carries rows along. It needs both the connection as
        // read before the update and the new location.
        if (sourceType === 'local_folder' && sourceTypeOf(stored) === sourceType)
          await sources.followFolder(stored, location);
        await sources.forgetConnection(stored);
        // Read again, because stored was fetched before the change.
        const connection = sources.publicSettingsConnection(service.getConnection(stored.id)!);
        response.json({ success: true, connection });
      },
      'Update',
    ),

    delete: proxying(
      'Failed to delete media source',
      async (request, response) => {
        // Fetched before the deletion, because forgetConnection still needs it afterwards.
        const stored = sources.getOwnedConnection(request);
        refuseLocked(stored, 'deleting');
        const success = service.deleteConnection(stored.id);
        await sources.forgetConnection(stored);
        response.json({ success });
      },
      'Delete',
    ),
  };
}

function enteredIn(request: Request) {
  const { name, url, ...settings } = bodyOf(request);
  // This holds for updates too: name and url must be sent again even when only a flag changes.
  if (!name || !url) throw refusal('Name and media location required');
  return {
    name,
    url,
    ...(settings as ConnectionSettings & EnteredSettings),
  };
}

/** What is held for a broadcast stays as it is until somebody lets it go. */
function refuseLocked(connection: TricasterConnection, what: 'editing' | 'deleting'): void {
  // A connection for which readable gives nothing counts as unlocked.
  if (!readable(connection)?.lockedRoute) return;
  throw refusal(`Unlock the broadcast route before ${what} this connection`, 409);
}

const isElsewhere = (request: Request) => !isLocalOperator(callerOf(request));

/** A folder source reads, writes and deletes files here: only somebody at this computer chooses one. */
async function locationFor(request: Request, sourceType: SourceType, url: unknown): Promise<string> {
  if (sourceType === 'record_library') return libraryAddress(url);
  if (sourceType !== 'local_folder') return normalizeBaseUrl(url, sourceType);
  // Comes before askFiles, so a caller elsewhere is refused before the folder is looked at and
  // learns nothing about whether it exists.
  if (isElsewhere(request)) {
    throw refusal('Only somebody at this computer can choose one of its folders', 403);
  }
  return askFiles(asText(url), () => validateLocalFolder(url));
}
