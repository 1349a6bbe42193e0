import type { Request } from 'express';
import type { ClipMetadata, MediaClip, MediaListingAnswer } from '../../../shared/media.ts';
import { probeMediaDuration } from '../../services/media/mediaDuration.ts';
import { basename, inferMediaType, stableClipId } from '../../services/media/mediaPaths.ts';
import { hasMedia, mediaSourceOf } from '../../services/media/sources/index.ts';
import type { MediaFile, MediaListing } from '../../services/media/sources/MediaSource.ts';
import { lookInto } from '../../services/mediaCache/localMedia.ts';
import { failureText } from '../../services/switchers/networkDiagnostics.ts';
import { publicConnection } from '../../services/switchers/publicConnection.ts';
import { sourceTypeOf } from '../../services/switchers/sourceTypes.ts';
import type { TricasterConnection } from '../../services/switchers/TricasterConnectionService.ts';
import { refusal } from '../../utils/errors.ts';
import { asText } from '../../utils/looseValues.ts';
import { answerInSlices } from '../answerInSlices.ts';
import { bodyOf } from '../answers.ts';
import { proxying } from './failures.ts';
import { isTruthy } from './isTruthy.ts';
import type { TricasterConnectionController } from './TricasterConnectionController.ts';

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
      for (const { id, name } of connections.filter(hasMedia)) {
        try {
          clips.push((await listingOf(service.getConnection(id)!, request)).clips);
        } catch (error) {
          failures.push({ connectionId: id, name, error: failureText(error) });
        }
      }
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
      const { path, filename } = bodyOf(request);
      const mediaPath = asText(path || filename).trim();
      if (!mediaPath) throw refusal('Media path required');
      const duration = await lookInto(sources.copies, connection, mediaPath, async (file) => file && secondsOf(file));
      if (duration) service.updateLastConnected(connection.id);
      const clip = duration ? measuredClip(connection, mediaPath, duration) : null;
      response.json({ success: true, duration, clip: publicClipMetadata(clip) });
    }),
  };
}

/** Of a part of a file only its own seconds count. */
async function secondsOf({ input, bounds }: MediaFile): Promise<number | null> {
  const { start, end } = bounds ?? { start: 0, end: null };
  const last = end ?? (await probeMediaDuration(input));
  return last === null ? null : Math.max(0, last - start) || null;
}

function optionsIn(request: Request) {
  const { query } = request;
  const includeDurations = [query.includeDurations, query.durations, query.duration].some(isTruthy);
  const verifyFiles = isTruthy(query.verifyRecordFiles);
  return { includeDurations, force: isTruthy(query.force), verifyFiles, source: sourceIn(request) };
}

const sourceIn = ({ query }: Request): MediaListingAnswer['source'] =>
  asText(query.source).trim().toLowerCase() === 'ddr_playlist' ? 'ddr_playlist' : 'filebrowser';

function measuredClip({ id, name, ...type }: TricasterConnection, path: string, duration: number): Partial<MediaClip> {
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
    type: inferMediaType(path),
  };
}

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
