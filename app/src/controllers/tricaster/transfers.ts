/*
 * Checks a wish to copy one file, hands it to transferMedia, and announces the new file to the
 * user who asked. All checks in wishIn come before the copy starts. A file that was there already
 * is confirmed without an announcement, as nothing was added.
 */
import type { Request } from 'express';
import { normalizeMediaId } from '../../services/media/library/values.ts';
import { inferMediaType } from '../../services/media/mediaPaths.ts';
import { mediaSourceOf } from '../../services/media/sources/index.ts';
import { transferMedia } from '../../services/media/transferMedia.ts';
import { sourceTypeOf } from '../../services/switchers/sourceTypes.ts';
import { refusal } from '../../utils/errors.ts';
import { asText } from '../../utils/looseValues.ts';
import { bodyOf } from '../answers.ts';
import { cancelledBy } from './cancelledBy.ts';
import { proxying } from './failures.ts';
import type { TricasterConnectionController } from './TricasterConnectionController.ts';

/**
 * Longer names are cut to this length, not refused.
 */
const LONGEST_NAME = 240;

/** Single files from one source to another. */
export function transferRoutes(sources: TricasterConnectionController) {
  const { service } = sources;

  function wishIn(request: Request) {
    const { destinationId, path: named, mediaId: id, name } = bodyOf(request);
    const source = sources.getOwnedConnection(request);
    // The result isn't used: the call is there to refuse a connection that has no media, such as
    // an ATEM, with this text.
    mediaSourceOf(source, 'This media source cannot be transferred');
    const destination = sources.getOwnedConnection(request, destinationId);
    mediaSourceOf(destination, 'Choose a supported media destination');
    if (source.id === destination.id) throw refusal('Choose a different destination');
    const path = asText(named);
    const mediaId = normalizeMediaId(id);
    // The type "media" marks a path of no particular kind, such as notes.txt, which is refused
    // like a bad identity.
    if (!mediaId || inferMediaType(path) === 'media') throw refusal('A valid media path and identity are required');
    const isKnown = service.getMediaLibraryItem(source.user_id, null, source.id, path);
    // A TriCaster's file has to be in the library already. For other sources the lookup decides
    // nothing here.
    if (sourceTypeOf(source) === 'tricaster' && !isKnown) {
      throw refusal('Media source is not indexed for this connection', 404);
    }
    return { source, destination, path, mediaId, name: asText(name).slice(0, LONGEST_NAME) };
  }

  return {
    transferRecordMedia: proxying('Media transfer failed', async (request, response) => {
      const wish = wishIn(request);
      // The signal travels with the wish into the copy, so that work can stop once it is raised.
      const signal = cancelledBy(response, 'Media transfer cancelled');
      const { confirmation, alreadyAvailable } = await transferMedia(service, { ...wish, signal });
      if (alreadyAvailable) return void response.json({ success: true, alreadyAvailable, confirmation });
      const { connectionId, path, mediaId } = confirmation;
      const change = { action: 'playlist-media-published', connectionId, path, mediaId } as const;
      sources.emitLibraryChanged(request.user!.id, change);
      response.json({ success: true, confirmation });
    }),
  };
}
