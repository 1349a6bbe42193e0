import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { isIP } from 'node:net';
import {
  checkServerIdentity,
  connect,
  createSecureContext,
  type PeerCertificate,
  type SecureContext,
  type TLSSocket,
} from 'node:tls';
import { messageOf } from '../../utils/errors.ts';
import { hostOf } from '../../utils/web/hostOf.ts';
import { taggedFor } from '../switchers/networkDiagnostics.ts';
import { connectionError, NOT_APPROVED, within } from './failures.ts';
import { checkedAddress, type RecordLibrarySettings } from './settings.ts';

const HANDSHAKE_MS = 15_000;

/** What has to be true of a server's certificate before a byte is sent to it. */
export type Approval = Pick<RecordLibrarySettings, 'fingerprint' | 'allowTrustedCertificate'>;

/** No authority at all: making a context that trusts some takes long. */
const trustsNobody = createSecureContext({ ca: [] });
let trustsSystem: Promise<SecureContext> | undefined;

/** What this computer trusts, read once. Where it can't tell, the certificates that were approved still pass. */
const systemTrust = (): Promise<SecureContext> => {
  trustsSystem ??= import('system-ca')
    .then(({ systemCertsAsync }) => systemCertsAsync())
    .then(
      (ca) => createSecureContext({ ca }),
      (error) => {
        console.warn(
          '[RecordMediaLibrary] The certificates that this computer trusts can’t be read:',
          messageOf(error),
        );
        return trustsNobody;
      },
    );
  return trustsSystem;
};

export function fingerprintCertificate({ raw }: Partial<PeerCertificate>): string {
  if (!raw?.length) throw new Error('Server did not provide a certificate');
  return createHash('sha256').update(raw).digest('hex');
}

/** The certificate that an address shows right now, whoever that is. */
export async function inspectCertificate(address: string): Promise<string> {
  const url = checkedAddress(address);
  const socket = await shakeHands(url, trustsNobody, 'Certificate lookup timed out');
  try {
    return fingerprintCertificate(socket.getPeerCertificate());
  } finally {
    socket.end();
    socket.destroySoon();
  }
}

/** A connection to a server that has proven who it is. */
export async function connectApproved(url: URL, approval: Approval): Promise<TLSSocket> {
  const context = approval.allowTrustedCertificate ? await systemTrust() : trustsNobody;
  const socket = await shakeHands(url, context, 'Server TLS handshake timed out');
  try {
    admit(socket, approval);
    return socket;
  } catch (error) {
    socket.destroy();
    throw error;
  }
}

async function shakeHands(url: URL, secureContext: SecureContext, late: string): Promise<TLSSocket> {
  const host = hostOf(url);
  const socket = connect({
    host,
    port: Number(url.port) || 443,
    servername: isIP(host) ? '' : host,
    secureContext,
    // whether the chain is trusted is looked at afterwards, together with what was approved
    rejectUnauthorized: false,
    checkServerIdentity: (_name, certificate) => checkServerIdentity(host, certificate),
  });
  try {
    await within(HANDSHAKE_MS, late, once(socket, 'secureConnect'), () => socket.destroy());
    return socket.setNoDelay(true);
  } catch (error) {
    socket.destroy();
    throw taggedFor(error, url, 'record_library');
  }
}

function admit(socket: TLSSocket, { fingerprint, allowTrustedCertificate }: Approval): void {
  const certificate = socket.getPeerCertificate();
  const isApproved = fingerprintCertificate(certificate) === fingerprint;
  if (!isApproved && !(allowTrustedCertificate && socket.authorized)) {
    const told = allowTrustedCertificate
      ? 'Server certificate is neither approved nor trusted for this address'
      : 'Server certificate has changed; connection refused';
    throw connectionError(told, NOT_APPROVED);
  }
  const now = Date.now();
  const isValid = Date.parse(certificate.valid_from) <= now && now <= Date.parse(certificate.valid_to);
  if (!isValid) throw connectionError('Server certificate is not valid at the current time');
}
