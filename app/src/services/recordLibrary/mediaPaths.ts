import { refusal } from '../../utils/errors.ts';

/** A file of a library under the asset that plays it: `<asset>~<file>`. */
const FILE_ID = /^[a-z\d]{3}[\w.-]*$/i;
const LONGEST_ASSET_ID = 256;

export const mediaPathOf = (assetId: string, fileId: string): string =>
  `${encodeURIComponent(assetId).replaceAll('~', '%7E')}~${fileId}`;

export const isFileId = (value: unknown): value is string =>
  typeof value === 'string' && FILE_ID.test(value) && !value.includes('..');

function partsOf(mediaPath: string): [asset: string, file: string] {
  const at = mediaPath.indexOf('~');
  const file = mediaPath.slice(at + 1);
  if (at < 1 || !isFileId(file)) throw invalidPath();
  return [mediaPath.slice(0, at), file];
}

const invalidPath = () => refusal('Invalid record library media path');

/** Where the library serves the file itself. */
export function webdavPath(mediaPath: string): string {
  const [, file] = partsOf(mediaPath);
  const folders = [...file.slice(0, 3).toLowerCase()];
  return ['', 'webdav', ...folders, encodeURIComponent(file)].join('/');
}

export const mediaFileId = (mediaPath: string): string => partsOf(mediaPath)[1];

export function mediaAssetId(mediaPath: string): string {
  const id = decoded(partsOf(mediaPath)[0]);
  if (!isRecordId(id)) throw refusal('Invalid record library asset identifier');
  return id;
}

function decoded(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    throw invalidPath();
  }
}

/** What can stand before the field of a record's name. */
export const isRecordId = (value: unknown): value is string =>
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is refused
  typeof value === 'string' && value !== '' && value.length <= LONGEST_ASSET_ID && !/[:\x00-\x1f]/.test(value);
