import { normalize, resolve } from 'node:path';
import { fileURLToPath } from 'node:url';
import { refusal } from '../../utils/errors.ts';
import { statIfThere } from '../../utils/files/onDisk.ts';
import { asText } from '../../utils/looseValues.ts';
import { normalizeSourceType, type SourceType } from './sourceTypes.ts';

const HAS_SCHEME = /^[a-z][a-z\d+.-]*:\/\//i;

const invalid = () => refusal('Invalid URL');

/** The address of a device in the form that is stored; throws for one that can't be such a source. */
export function normalizeBaseUrl(raw: unknown, sourceType: unknown = 'tricaster'): string {
  const text = enteredIn(raw);
  const type = normalizeSourceType(sourceType);
  if (type === 'blackmagic_atem') return parsed(text, 'udp').hostname || fail();
  return webOrigin(parsed(text, type === 'tricaster' ? 'http' : 'https'), type);
}

const enteredIn = (raw: unknown) => asText(raw).trim() || fail();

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

/** The path of a folder source in the form that is stored; throws where no such folder is now. */
export async function validateLocalFolder(raw: unknown): Promise<string> {
  const folder = resolve(normalize(pathIn(enteredIn(raw))));
  const found = await statIfThere(folder);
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
