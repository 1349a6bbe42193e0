/*
 * Fetches the two previews that a library renders for an asset, a poster image and packed waveform
 * peaks. Both check the media source, ask for a render and wait until an answer counts as done,
 * then download the result under a size limit. What the library tells is checked before use: the
 * poster's URL and bytes, the waveform's file name and figures.
 */
import { asText, recordOf } from '../../utils/looseValues.ts';
import { isPreview } from '../media/previews/previewFormat.ts';
import type { PackedPeaks } from '../media/previews/recordWaveform.ts';
import { readMediaSource, requestFile } from './assets.ts';
import { connectionError } from './failures.ts';
import { mediaAssetId } from './mediaPaths.ts';
import type { RecordValue } from './RecordLine.ts';
import { readBoundedResponse } from './requests.ts';
import type { RecordSessionHandle } from './SessionPool.ts';

const MAX_POSTER_BYTES = 3 * 1024 * 1024;
const MAX_WAVEFORM_BYTES = 16 * 1024 * 1024;
const MOST_CHANNELS = 32;
const MOST_PEAKS_PER_SECOND = 10_000;

const POSTER_PATH = /^\/file\/[\w-]+\.(avif|png|jpe?g)$/i;
const FORMATS = ['avif', 'jpg', 'png'] as const;

export interface RecordPoster {
  buffer: Buffer;
  format: (typeof FORMATS)[number];
}

/** The picture by which the library itself shows an asset. */
export async function fetchPoster(session: RecordSessionHandle, mediaPath: string): Promise<RecordPoster> {
  // The result isn't used; awaiting it lets a failure end the poster before any render is asked
  // for.
  await readMediaSource(session, mediaPath);
  const asset = mediaAssetId(mediaPath);
  const chosen = await session.read(`${asset}:general.poster`);
  // An empty object means that no poster was chosen, and the scene falls back to the media itself
  // with the thumbnail preset.
  const scene =
    Object.keys(chosen).length > 0 ? `${asset}:general.poster` : [`${asset}:media.source`, { preset: 'thumbnail' }];
  const description = { scene, profile: 'hub-poster:render-profile' };
  const query = { type: 'image', title: 'Poster', parent: asset, description };
  // Waiting ends at a URL or at an error. The error is looked at first, so a URL that comes beside
  // one is not fetched.
  const { url, error } = await rendered(session, query, ({ url, error }) => typeof url === 'string' || isTold(error));
  if (isTold(error)) throw connectionError('Record library poster is unavailable');
  const buffer = await fetchRendered(session, posterPath(asText(url), session), 'poster', MAX_POSTER_BYTES);
  // The bytes decide the format, whatever extension the URL had.
  const format = FORMATS.find((each) => isPreview(buffer, each));
  if (!format) throw connectionError('Record library returned an invalid poster image');
  return { buffer, format };
}

const isTold = (error: unknown) => error !== undefined && error !== null;

/** Only pictures of the library itself: the request carries its token. */
function posterPath(told: string, { settings }: RecordSessionHandle): string {
  // A relative answer resolves against the library's address. One that can't be parsed gives null,
  // which fails the origin comparison.
  const url = URL.parse(told, settings.url.href);
  const isOwn = url?.origin === settings.url.origin && !url.username && !url.password;
  if (isOwn && !url.search && !url.hash && POSTER_PATH.test(url.pathname)) return url.pathname;
  throw connectionError('Record library returned an invalid poster URL');
}

export async function fetchWaveform(session: RecordSessionHandle, mediaPath: string): Promise<PackedPeaks> {
  const { start, end } = await readMediaSource(session, mediaPath);
  // An end that is set is refused even where it equals the file's length; only null passes.
  if (start > 0 || end !== null) throw connectionError('Record library waveform requires clip-boundary analysis');
  const asset = mediaAssetId(mediaPath);
  const description = { scene: `${asset}:media.source`, profile: 'hub-video:render-profile' };
  const query = { type: 'proxy', title: 'Proxy', parent: asset, priority: 'high', description };
  const proxy = await rendered(
    session,
    query,
    ({ id, files, error }) => Boolean(error) || (typeof id === 'string' && Array.isArray(files)),
  );
  const { channels, peaksPerSecond } = recordOf(proxy.audio);
  // A missing figure becomes NaN here, which isPlausible turns down.
  const waveform = { channels: Number(channels), peaksPerSecond: Number(peaksPerSecond) };
  const file = `${asText(proxy.id)}.audiowave`;
  // The order matters: the wait above may end on an error without any files, so the cast to an
  // array holds only once the error is ruled out.
  const isThere = !proxy.error && /^[\w-]+\.audiowave$/.test(file) && (proxy.files as unknown[]).includes(file);
  if (!isThere || !isPlausible(waveform)) throw connectionError('Record library waveform is unavailable');
  const packed = await fetchRendered(session, `/file/${file}`, 'waveform', MAX_WAVEFORM_BYTES);
  return { packed, ...waveform };
}

const isPlausible = ({ channels, peaksPerSecond }: Omit<PackedPeaks, 'packed'>) =>
  Number.isInteger(channels) &&
  channels >= 1 &&
  channels <= MOST_CHANNELS &&
  peaksPerSecond > 0 &&
  peaksPerSecond <= MOST_PEAKS_PER_SECOND;

/**
 * The serialised query is part of the name that is read, so its keys and their order belong to
 * that name.
 */
const rendered = (session: RecordSessionHandle, query: object, isDone: (value: RecordValue) => boolean) =>
  session.read(`${JSON.stringify(query)}:render.result?`, isDone, { rendered: true });

async function fetchRendered(
  session: RecordSessionHandle,
  path: string,
  label: string,
  maxBytes: number,
): Promise<Buffer> {
  const response = await requestFile(session, path);
  if (response.statusCode === 200) return readBoundedResponse(response, maxBytes, label);
  // A body that nobody reads has to be destroyed, or it would hold on to its connection.
  response.body.destroy();
  throw connectionError(`Record library ${label} request failed (HTTP ${response.statusCode})`);
}
