/*
 * Tells the MIME type of a media file from the ending of its path alone, without opening it. The
 * table is written by type for reading, and turned round once at load for looking up.
 */
import { extname } from 'node:path';

const CONTENT_TYPES: Record<string, string> = {
  'video/mp4': 'mp4 f4v',
  'video/x-m4v': 'm4v',
  'video/quicktime': 'mov',
  'video/webm': 'webm',
  'video/x-matroska': 'mkv',
  'video/x-msvideo': 'avi',
  'video/x-ms-wmv': 'wmv',
  'video/mpeg': 'mpeg mpg m2v',
  'application/mxf': 'mxf',
  'video/mp2t': 'ts m2ts mts',
  'video/x-flv': 'flv',
  'video/3gpp': '3gp',
  'video/3gpp2': '3g2',
  'video/ogg': 'ogv',
  'video/dvd': 'vob',
  'video/x-dv': 'dv',
  'application/vnd.rn-realmedia': 'rm',
  'application/vnd.rn-realmedia-vbr': 'rmvb',
  'video/x-divx': 'divx',
  'video/x-ms-asf': 'asf',
  'audio/wav': 'wav',
  'audio/mpeg': 'mp3',
  'audio/aiff': 'aif aiff',
  'audio/mp4': 'm4a',
  'audio/aac': 'aac',
  'audio/flac': 'flac',
  'audio/ogg': 'ogg opus',
  'audio/x-ms-wma': 'wma',
  'image/png': 'png',
  'image/jpeg': 'jpg jpeg',
  'image/gif': 'gif',
  'image/bmp': 'bmp',
  'image/tiff': 'tif tiff',
  'image/webp': 'webp',
};
/**
 * `'video/mp4': 'mp4 f4v'` becomes two entries, `.mp4` and `.f4v`; the dot is there because
 * extname returns it too.
 */
const BY_EXTENSION = new Map(
  Object.entries(CONTENT_TYPES).flatMap(([type, all]) => all.split(' ').map((extension) => [`.${extension}`, type])),
);

/**
 * `CLIP.MOV` is looked up as `.mov`; an unknown or absent ending gives the type for plain bytes.
 */
export const mediaContentType = (path: string): string =>
  BY_EXTENSION.get(extname(path).toLowerCase()) ?? 'application/octet-stream';
