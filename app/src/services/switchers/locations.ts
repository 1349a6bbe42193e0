import { statSync } from 'node:fs';
import { normalize, resolve } from 'node:path';
import { fileURLToPath } from 'node:url';
import { refusal } from '../../utils/errors.ts';
import { asText } from '../../utils/looseValues.ts';
import { normalizeSourceType, type SourceType } from './sourceTypes.ts';

const HAS_SCHEME = /^[a-z][a-z\d+.-]*:\/\//i;

const invalid = () => refusal('Invalid URL');

/** The location of a source in the form that is stored; throws for one that can't be such a source. */
export function normalizeBaseUrl(raw: unknown, sourceType: unknown = 'tricaster'): string {
  const text = asText(raw).trim();
  if (!text) throw invalid();
  const type = normalizeSourceType(sourceType);
  if (type === 'local_folder') return validateLocalFolder(text);
  if (type === 'blackmagic_atem') return parsed(text, 'udp').hostname || fail();
  return webOrigin(parsed(text, type === 'tricaster' ? 'http' : 'https'), type);
}

function fail(): never {
  throw invalid();
}

function parsed(text: string, scheme: string): URL {
  return URL.parse(HAS_SCHEME.test(text) ? text : `${scheme}://${text}`) ?? fail();
}

/** Scheme, host and port; paths of a device are the system's own business. */
function webOrigin({ protocol, host }: URL, type: SourceType): string {
  if (protocol !== 'http:' && protocol !== 'https:') throw refusal('Only http/https URLs are supported');
  if (type === 'record_library' && protocol === 'http:') throw refusal('Record libraries require HTTPS');
  if (!host) throw invalid();
  return `${protocol}//${host}`;
}

export function validateLocalFolder(raw: unknown): string {
  const folder = resolve(normalize(pathIn(asText(raw).trim())));
  const found = statSync(folder, { throwIfNoEntry: false });
  if (!found) throw refusal('The selected local media folder does not exist');
  if (!found.isDirectory()) throw refusal('The selected local media location is not a folder');
  return folder;
}

function pathIn(text: string): string {
  if (text.includes('\0')) throw refusal('The selected local media folder path is invalid');
  if (!/^file:\/\//i.test(text)) return process.platform === 'win32' ? text.replaceAll('/', '\\') : text;
  try {
    return fileURLToPath(text);
  } catch {
    throw refusal('The selected local media folder path is invalid');
  }
}
