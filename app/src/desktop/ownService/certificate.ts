/*
 * Builds a self-signed X.509 certificate byte by byte, together with its private key. Small
 * helpers each wrap content in a tag and a length, and nesting their calls gives the structure;
 * the finished content is signed and wrapped once more as PEM.
 */
import { generateKeyPairSync, randomBytes, sign } from 'node:crypto';
import { isIPv4 } from 'node:net';

const VALID_YEARS = 10;
/** It holds also after the clock of this computer turned out to be ahead. */
const ALWAYS = new Date(0);

export interface TlsIdentity {
  certificate: string;
  key: string;
}

/** A key of its own and a certificate for this computer, or for other names and addresses, signed by nobody but itself. */
export function drawTlsIdentity(hosts = ['localhost', '127.0.0.1'], until?: Date): TlsIdentity {
  const { privateKey, publicKey } = generateKeyPairSync('ec', { namedCurve: 'P-256' });
  const to = until ?? new Date();
  // Only the date made here is moved; one passed in by the caller stays untouched.
  if (!until) to.setUTCFullYear(to.getUTCFullYear() + VALID_YEARS);
  // The standard fixes this order: version (2 means v3), serial number, algorithm, issuer,
  // validity, subject, public key, extensions. The leading 0x40 keeps the random serial positive.
  // The same NAME as issuer and subject makes it self-signed.
  const content = sequence(
    der(0xa0, integer(Buffer.from([2]))),
    integer(Buffer.concat([Buffer.from([0x40]), randomBytes(15)])),
    ECDSA_WITH_SHA256,
    NAME,
    sequence(time(ALWAYS), time(to)),
    NAME,
    publicKey.export({ type: 'spki', format: 'der' }),
    der(0xa3, sequence(extension('551d11', ...hosts.map(hostName)), NO_AUTHORITY)),
  );
  // The zero byte says that the bit string has no unused bits at its end.
  const signature = der(0x03, Buffer.from([0]), sign('sha256', content, privateKey));
  return {
    certificate: pem(sequence(content, ECDSA_WITH_SHA256, signature)),
    key: privateKey.export({ type: 'pkcs8', format: 'pem' }).toString(),
  };
}

// X.509 in the notation of its standard (DER): a tag, a length, a content.

function der(tag: number, ...content: Buffer[]): Buffer {
  const body = Buffer.concat(content);
  return Buffer.concat([Buffer.from([tag, ...lengthOf(body.length)]), body]);
}

/**
 * Below 128 the length is one byte; above, a first byte tells how many follow. 200 gives 0x81, 200
 * and 300 gives 0x82, 1, 44. Two bytes reach up to 65535.
 */
function lengthOf(bytes: number): number[] {
  if (bytes < 0x80) return [bytes];
  return bytes < 0x100 ? [0x81, bytes] : [0x82, bytes >> 8, bytes & 0xff];
}

const sequence = (...content: Buffer[]) => der(0x30, ...content);
const integer = (value: Buffer) => der(0x02, value);
const identifier = (hex: string) => der(0x06, Buffer.from(hex, 'hex'));
const extension = (hex: string, ...content: Buffer[]) => sequence(identifier(hex), der(0x04, sequence(...content)));

/**
 * An IPv4 address goes in as four raw bytes, a name as text, each under its own tag.
 */
const hostName = (host: string) =>
  isIPv4(host) ? der(0x87, Buffer.from(host.split('.').map(Number))) : der(0x82, Buffer.from(host));

/**
 * Years before 2050 take the short form with two digits: the start of 1970 becomes 700101000000Z.
 * Later ones need all four digits and another tag.
 */
function time(date: Date): Buffer {
  const digits = date.toISOString().replace(/\.\d+|\D/g, '');
  const isShort = date.getUTCFullYear() < 2050;
  return der(isShort ? 0x17 : 0x18, Buffer.from(`${isShort ? digits.slice(2) : digits}Z`));
}

function pem(certificate: Buffer): string {
  // Breaks after every 64 characters; trimEnd drops the extra break when the last line is full.
  const lines = certificate.toString('base64').replace(/.{64}/g, '$&\n').trimEnd();
  return `-----BEGIN CERTIFICATE-----\n${lines}\n-----END CERTIFICATE-----\n`;
}

/**
 * These constants call the arrow functions above while the module loads, so they have to stay
 * below them.
 */
const ECDSA_WITH_SHA256 = sequence(identifier('2a8648ce3d040302'));
const NAME = sequence(der(0x31, sequence(identifier('550403'), der(0x0c, Buffer.from('Torva on this computer')))));
/**
 * The empty sequence leaves the authority flag at its default, false.
 */
const NO_AUTHORITY = extension('551d13');
