/*
 * Copies the media of a playlist to shared storage and reports how each part of it fared. The body
 * of the request is the wish handed to a Publication, whose callback tells the user's pages about
 * changes in the library. Runs go through one queue keyed by user id.
 */
import type { PublishAnswer } from '../../../shared/mediaLibrary.ts';
import { Publication } from '../../services/media/Publication.ts';
import { SerialQueue } from '../../utils/turns/SerialQueue.ts';
import { bodyOf } from '../answers.ts';
import { proxying } from './failures.ts';
import type { TricasterConnectionController } from './TricasterConnectionController.ts';

/** A rundown's media, brought to where every playout machine reaches them. */
export function publishingRoutes(sources: TricasterConnectionController) {
  // what one has copied, the next finds there
  const queue = new SerialQueue<number>();
  return {
    publishPlaylistMedia: proxying('Failed to publish playlist media', async (request, response) => {
      // Throws when no user has been set on the request, so authentication has to come before this
      // route.
      const { id: userId } = request.user!;
      const wish = bodyOf(request);
      const publication = new Publication(sources.service, userId, wish, ({ connectionId, path, mediaId }) => {
        // Only the boolean true silences the event; "true" or 1 still lets it through.
        if (wish.deferLibraryChanged === true) return;
        sources.emitLibraryChanged(userId, { action: 'playlist-media-published', connectionId, path, mediaId });
      });
      const { published, available, missing } = await queue.run(userId, () => publication.run());
      const result = { published, available, missing };
      // One missing file is enough for 409, but the lists of published and available media are
      // sent all the same.
      const answer: PublishAnswer =
        missing.length > 0
          ? { success: false, error: failureOf(missing.length), ...result }
          : { success: true, ...result };
      response.status(answer.success ? 200 : 409).json(answer);
    }),
  };
}

/**
 * With 1 it reads "1 playlist media file could not be ...", with 3 "3 playlist media files could
 * not be ...".
 */
const failureOf = (count: number) =>
  `${count} playlist media ${count === 1 ? 'file' : 'files'} could not be published to shared storage`;
