import type { SourceType } from '../../../shared/media.ts';
import type {
  CertificateReview,
  RecordLibraryEntry,
  RecordRouteStatus,
  RouteLockAnswer,
} from '../../../shared/recordLibrary.ts';
import type { SourceFailure, SourceTest } from '../../../shared/switchers.ts';
import { get, post, put, remove, wordsOf } from '../api.ts';
import { desktop } from '../desktop.ts';
import { newest } from '../newest.ts';
import { attempt } from '../notices.ts';
import { createStore } from '../store.ts';

/** A media source or switcher of the account. */
export interface Connection {
  id: number;
  name: string;
  url: string;
  sourceType: SourceType;
  targetDdr: string;
  showOnSwitcher: boolean;
  /** Of a record library, as long as its credentials can be read. */
  recordRoute?: RecordRouteStatus;
}

/** An ATEM always has inputs; a TriCaster may be there for its clips alone. */
export const isSwitcher = ({ sourceType, showOnSwitcher }: Connection) =>
  sourceType === 'blackmagic_atem' || (sourceType === 'tricaster' && showOnSwitcher);

/** What somebody enters of one; without credentials the stored ones stay. */
export type Entered = Omit<Connection, 'id'> & { id?: number } & Omit<RecordLibraryEntry, 'sourceType'>;

const ROOT = '/api/tricaster-connections';
export const addressOf = (id: number) => `${ROOT}/${id}`;

export const connections = createStore<{ list: readonly Connection[]; tests: Readonly<Record<number, Tested>> }>({
  list: [],
  tests: {},
});

export interface Tested {
  says: string;
  /** What helps, when it failed. */
  hint?: string;
  failed?: boolean;
  /** What stands in the way of a library's certificates, if anything. */
  certificate?: string;
}

const keep = newest<{ connections: Connection[] }>(({ connections: list }) => {
  connections.set({ list });
  void desktop?.publishSwitcherConnectionState({ status: 'ready', connections: list });
});

/** Every window of the desktop is told what came of it. */
export async function readConnections(): Promise<void> {
  try {
    await keep(() => get(ROOT));
  } catch (error) {
    const { list } = connections.get();
    void desktop?.publishSwitcherConnectionState({ status: 'error', connections: list, error: wordsOf(error) });
    throw error;
  }
}

export const loadConnections = () => attempt('The connections could not be read', readConnections);

export async function storeConnection({ id, ...entered }: Entered): Promise<Connection | undefined> {
  const stored = await attempt('The connection was not stored', () =>
    id ? put<{ connection: Connection }>(addressOf(id), entered) : post<{ connection: Connection }>(ROOT, entered),
  );
  await loadConnections();
  return stored?.connection;
}

export async function deleteConnection(id: number): Promise<void> {
  await attempt('The connection was not deleted', () => remove(addressOf(id)));
  await loadConnections();
}

export async function testConnection(connection: Connection): Promise<void> {
  const { id } = connection;
  const tell = (tested: Tested) => connections.set({ tests: { ...connections.get().tests, [id]: tested } });
  tell({ says: 'Testing…' });
  const response = await fetch(`${addressOf(id)}/test`).catch(() => null);
  const answer = (await response?.json().catch(() => null)) as SourceTest | SourceFailure | null;
  if (answer && response?.ok && 'ok' in answer) {
    if (answer.recordRoute) keepRoute(id, answer.recordRoute);
    return tell(found(answer));
  }
  const says = (answer as SourceFailure | null)?.error ?? 'The server did not answer';
  const failure = { says, failed: true, ...hintIn(answer) };
  tell(failure);
  const certificate = await complaintAboutCertificates(connection);
  if (certificate) tell({ ...failure, certificate });
}

// ---- record libraries

/** The certificate that an address shows right now. */
export const reviewCertificate = (url: string, connectionId?: number) =>
  post<CertificateReview>(`${ROOT}/record-certificate`, { url, connectionId });

/** A library that can't be reached may only have a certificate that nobody has approved. */
async function complaintAboutCertificates({ id, url, recordRoute }: Connection): Promise<string | undefined> {
  const addresses = recordRoute ? [url, recordRoute.vpnUrl].filter(Boolean) : [];
  const looks = addresses.map((address) => reviewCertificate(address, id).catch(() => null));
  const reviews = await Promise.all(looks);
  const hostWhere = (isMeant: (review: CertificateReview) => boolean) =>
    URL.parse(addresses.find((_, place) => reviews[place] && isMeant(reviews[place])) ?? '')?.host;
  const changed = hostWhere((review) => review.changed);
  if (changed) return `${changed} shows another certificate than the approved one.`;
  const waiting = hostWhere((review) => !review.matchesApproved);
  return waiting && `The certificate of ${waiting} waits for approval, unless this computer trusts it.`;
}

const keepRoute = (id: number, recordRoute: RecordRouteStatus) =>
  connections.set({ list: connections.get().list.map((each) => (each.id === id ? { ...each, recordRoute } : each)) });

/** Keeps the address in use for a broadcast, or lets it go. */
export async function lockRoute(id: number, locked: boolean): Promise<void> {
  const answer = await attempt(`The address was not ${locked ? 'locked' : 'unlocked'}`, () =>
    put<RouteLockAnswer>(`${addressOf(id)}/record-route-lock`, { locked }),
  );
  if (answer) keepRoute(id, answer.recordRoute);
}

// ---- what a test says

const hintIn = (answer: object | null) => (answer && 'hint' in answer ? { hint: String(answer.hint) } : {});

function found({ ok, status, inputCount, clipCount }: SourceTest): Tested {
  if (!ok) return { says: status === 401 ? 'It refuses user and password' : `It answered ${status}`, failed: true };
  const parts = [count(inputCount, 'input'), count(clipCount, 'clip')].filter(Boolean);
  return { says: parts.join(', ') || 'It answers' };
}

const count = (number: number | undefined, what: string) =>
  number ? `${number} ${what}${number === 1 ? '' : 's'}` : '';
