/*
 * Answers requests about the media of an account's connections: listings of one or of all
 * together, the length of one clip, and the state of one file. Listings go from the query through
 * optionsIn to the media source and out in slices. Questions about one file go through lookInto,
 * which hands the file, or null, to a callback here. The time of last contact moves on only after
 * a listing or a measurement has come through.
 */
import type { Request } from 'express';
import type { ClipMetadata, FileFaultAnswer, MediaClip, MediaListingAnswer } from '../../../shared/media.ts';
import { contentsOf, contentsUnlessBusy } from '../../services/media/contents.ts';
import { faultOf } from '../../services/media/faults.ts';
import { basename, inferMediaType, stableClipId } from '../../services/media/mediaPaths.ts';
import { hasMedia, mediaSourceOf } from '../../services/media/sources/index.ts';
import type { MediaFile, MediaListing } from '../../services/media/sources/MediaSource.ts';
import { lookInto } from '../../services/mediaCache/localMedia.ts';
import { failureText } from '../../services/switchers/networkDiagnostics.ts';
import { publicConnection } from '../../services/switchers/publicConnection.ts';
import { sourceTypeOf } from '../../services/switchers/sourceTypes.ts';
import type { TricasterConnection } from '../../services/switchers/TricasterConnectionService.ts';
import { isRefusal } from '../../utils/errors.ts';
import { asText } from '../../utils/looseValues.ts';
import { answerInSlices } from '../answerInSlices.ts';
import { bodyOf } from '../answers.ts';
import { proxying } from './failures.ts';
import { isTruthy } from './isTruthy.ts';
import { mediaPathIn } from './mediaPathIn.ts';
import type { TricasterConnectionController } from './TricasterConnectionController.ts';

/**
 * The same object is handed out again and again, so its lists mustn't be changed in place.
 */
const NO_MEDIA: MediaListing = { clips: [], hasAllFiles: true, folders: [], hasAllFolders: true, unverifiedPaths: [] };

/** What lies in the account's media sources. */
export function mediaRoutes(sources: TricasterConnectionController) {
  const { service } = sources;

  async function listingOf(connection: TricasterConnection, request: Request) {
    if (sourceTypeOf(connection) === 'blackmagic_atem') return NO_MEDIA;
    const listing = await mediaSourceOf(connection).list(connection, optionsIn(request));
    service.updateLastConnected(connection.id);
    return listing;
  }

  return {
    media: proxying('Failed to fetch media source media', async (request, response) => {
      const stored = sources.getOwnedConnection(request);
      const { clips, ...rest } = await listingOf(stored, request);
      const connection = publicConnection(stored);
      await answerInSlices(response, 'clips', clips, { success: true, connection, source: sourceIn(request), ...rest });
    }),

    allMedia: proxying('Failed to fetch media source media', async (request, response) => {
      const connections = service.getConnections(request.user!.id);
      const clips: MediaClip[][] = [];
      const failures: object[] = [];
      // One connection after the other, each with its own try: if the second of three fails, the
      // answer still has the clips of the first and third, and one entry in failures.
      for (const { id, name } of connections.filter(hasMedia)) {
        try {
          clips.push((await listingOf(service.getConnection(id)!, request)).clips);
        } catch (error) {
          failures.push({ connectionId: id, name, error: failureText(error) });
        }
      }
      // Says success even if no connection could be listed, so failures has to be read too. Of the
      // listings only the clips are taken; their folders and flags aren't passed on.
      const rest = {
        success: true,
        source: sourceIn(request),
        connections: connections.map(publicConnection),
        failures,
      };
      await answerInSlices(response, 'clips', clips.flat(), rest);
    }),

    mediaDuration: proxying('Failed to fetch media duration', async (request, response) => {
      const connection = sources.getOwnedConnection(request);
      const mediaPath = mediaPathIn(bodyOf(request));
      const clip = await lookInto(sources.copies, connection, mediaPath, async (file) =>
        file ? measuredClip(connection, mediaPath, file) : null,
      );
      // Without a measured clip the answer is still a success, with null for both duration and
      // clip, and the connection doesn't count as reached.
      if (clip) service.updateLastConnected(connection.id);
      response.json({ success: true, duration: clip?.duration ?? null, clip: publicClipMetadata(clip) });
    }),

    fileFault: proxying('Failed to look into the media file', async (request, response) => {
      const connection = sources.getOwnedConnection(request);
      const mediaPath = mediaPathIn(request.query);
      const found = await lookInto(sources.copies, connection, mediaPath, stateOf).catch((error) => {
        // what lies outside its source by now is gone
        if (isRefusal(error)) return stateOf(null);
        throw error;
      });
      response.json({ success: true, ...found } satisfies FileFaultAnswer);
    }),
  };
}

function optionsIn(request: Request) {
  const { query } = request;
  const includeDurations = [query.includeDurations, query.durations, query.duration].some(isTruthy);
  const verifyFiles = isTruthy(query.verifyRecordFiles);
  return { includeDurations, force: isTruthy(query.force), verifyFiles, source: sourceIn(request) };
}

/**
 * Anything but ddr_playlist, also a missing value, means the file browser. Case and outer spaces
 * don't count, so " DDR_Playlist " is understood.
 */
const sourceIn = ({ query }: Request): MediaListingAnswer['source'] =>
  asText(query.source).trim().toLowerCase() === 'ddr_playlist' ? 'ddr_playlist' : 'filebrowser';

async function stateOf(file: MediaFile | null): Promise<Omit<FileFaultAnswer, 'success'>> {
  // A missing or empty file isn't opened: contents stay null, and faultOf judges from the file
  // alone.
  const contents = file?.size ? await contentsOf(file) : null;
  // The seconds read are those of the whole file, so for a part with bounds none are told.
  const seconds = file?.bounds ? null : (contents?.seconds ?? null);
  return { fault: faultOf(file, contents), seconds, changedAt: file?.changedAt.getTime() ?? null };
}

/** Of a part of a file only its own seconds count. One that has no pictures is a sound, whatever its name says. */
async function measuredClip(
  { id, name, ...type }: TricasterConnection,
  path: string,
  file: MediaFile,
): Promise<Partial<MediaClip> | null> {
  // With bounds of 10 to 25 the part lasts 15 seconds and the contents aren't read. Without
  // bounds, contents of 12.5 seconds give 12.5 - 0; when no contents come, 0 - 0 ends in null
  // below.
  const { start, end } = file.bounds ?? { start: 0, end: null };
  const contents = end === null ? await contentsUnlessBusy(file) : null;
  const duration = (end ?? contents?.seconds ?? 0) - start;
  if (duration <= 0) return null;
  // For a part with an end, contents is null here, so its type comes from the path.
  return {
    id: stableClipId(id, path, 0),
    connectionId: id,
    connectionName: name,
    sourceType: sourceTypeOf(type),
    name: basename(path),
    alias: basename(path),
    path,
    filename: path,
    duration,
    type: contents?.sound && !contents.picture ? 'audio' : inferMediaType(path),
  };
}

/**
 * Name and alias, and path and filename, stand in for each other. index and presetIndex are left
 * out when undefined, but 0 is kept. A clip from measuredClip has no ddr fields, so they go out as
 * empty strings.
 */
function publicClipMetadata(clip: Partial<MediaClip> | null): ClipMetadata | null {
  if (!clip) return null;
  const { name, alias, path, filename, ddr, ddrLabel, index, presetIndex, current, duration, frameRate, type } = clip;
  return {
    name: name || alias || '',
    alias: alias || name || '',
    path: path || filename || '',
    ddr: ddr ?? '',
    ddrLabel: ddrLabel ?? '',
    ...(index !== undefined && { index }),
    ...(presetIndex !== undefined && { presetIndex }),
    current: current === true,
    duration: duration ?? null,
    frameRate: frameRate ?? '',
    type: type ?? '',
  };
}
