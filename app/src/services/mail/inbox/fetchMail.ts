import { randomUUID } from 'node:crypto';
import type { FetchMessageObject, FetchQueryObject, ImapFlow, MessageStructureObject } from 'imapflow';

/** Most mails are shorter as a whole. */
const SHORT_BYTES = 200_000;
const MOST_BYTES = 2_000_000;
const MOST_TEXTS = 50;
const TEXTS = ['text/plain', 'text/html', 'message/delivery-status'];
/** Of the mail as a whole: its texts have their own. */
const CONTENT_HEADERS = /^content-[^\n]*\n([ \t][^\n]*\n)*/gim;

export interface FetchedMail extends Pick<FetchMessageObject, 'flags' | 'internalDate'> {
  source: Buffer;
}

type Ask = (wanted: FetchQueryObject) => Promise<FetchMessageObject>;

/** A mail with all that it says. What is attached to a long one, or lies between its texts, stays on the server. */
export async function fetchMail(client: ImapFlow, uid: number): Promise<FetchedMail> {
  const ask: Ask = async (wanted) => {
    const answer = await client.fetchOne(String(uid), wanted, { uid: true });
    return answer || notGiven();
  };
  const { flags, internalDate, source } = await ask({
    flags: true,
    internalDate: true,
    source: { maxLength: SHORT_BYTES },
  });
  if (!source) return notGiven();
  return { flags, internalDate, source: source.length < SHORT_BYTES ? source : await textsOf(ask) };
}

function notGiven(): never {
  throw new Error('The mail server answers without it');
}

/** A long mail, made anew from its texts. */
async function textsOf(ask: Ask): Promise<Buffer> {
  const { bodyStructure: mail, headers } = await ask({ bodyStructure: true, headers: true });
  if (!mail || partsOf(mail).length === 0) {
    const { source } = await ask({ source: { maxLength: MOST_BYTES } });
    return source ?? notGiven();
  }
  const bodyParts = textsIn(mail).flatMap(({ part, size }) => [`${part}.mime`, { key: part!, maxLength: size! }]);
  const { bodyParts: texts = new Map<string, Buffer>() } = bodyParts.length > 0 ? await ask({ bodyParts }) : {};
  const head = (headers ?? notGiven()).toString('latin1').replace(CONTENT_HEADERS, '').trimEnd();
  return Buffer.from(`${head}\r\n${sourceOf(mail, texts)}`, 'latin1');
}

/** Another mail is one only where it is shown in this one. */
const isText = ({ type, disposition }: MessageStructureObject) =>
  type === 'message/rfc822' ? disposition === 'inline' : TEXTS.includes(type) && disposition !== 'attachment';
const partsOf = ({ type, childNodes }: MessageStructureObject) => (type.startsWith('multipart/') && childNodes) || [];

/** The first texts, each with as many bytes as there is room for. */
function textsIn(mail: MessageStructureObject): MessageStructureObject[] {
  let room = MOST_BYTES;
  const texts = (node: MessageStructureObject): MessageStructureObject[] =>
    isText(node) ? [node] : partsOf(node).flatMap(texts);
  return texts(mail)
    .slice(0, MOST_TEXTS)
    .map((text) => {
      const size = Math.min(text.size ?? 0, room);
      room -= size;
      return { ...text, size };
    })
    .filter(({ size }) => size > 0);
}

function sourceOf(node: MessageStructureObject, texts: Map<string, Buffer>): string {
  const { part, type } = node;
  const text = part && texts.get(part);
  if (text) return `${texts.get(`${part}.mime`)?.toString('latin1') ?? '\r\n'}${text.toString('latin1')}`;
  const kind = type === 'multipart/alternative' ? 'alternative' : 'mixed';
  const boundary = randomUUID();
  const inside = partsOf(node).map((inner) => `--${boundary}\r\n${sourceOf(inner, texts)}\r\n`);
  return `Content-Type: multipart/${kind}; boundary="${boundary}"\r\n\r\n${inside.join('')}--${boundary}--`;
}
