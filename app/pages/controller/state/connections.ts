/*
 * Keeps the account's media sources and switchers in a store, as the server last listed them,
 * beside what the latest test of each one said. Storing and deleting go to the server and then
 * read the whole list again, so it is never patched here. A test writes only its own entry, first
 * that it is running, then how it ended.
 */
import type { SourceFailure, SourceTest } from '../../../shared/switchers.ts';
import { get, post, put, remove } from '../../shared/api.ts';
import { createStore } from '../../shared/store.ts';
import { attempt } from './desk.ts';

export type SourceType = 'tricaster' | 'blackmagic_atem' | 'media_server' | 'local_folder';

/** A media source or switcher of the account. */
export interface Connection {
  id: number;
  name: string;
  url: string;
  sourceType: SourceType;
  targetDdr: string;
  showOnSwitcher: boolean;
}

/** What somebody enters of one; without credentials the stored ones stay. */
export type Entered = Omit<Connection, 'id'> & { id?: number; auth?: string };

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
}

export async function readConnections(): Promise<void> {
  connections.set({ list: (await get<{ connections: Connection[] }>(ROOT)).connections });
}

export const loadConnections = () => attempt('The connections could not be read', readConnections);

/**
 * With an id it changes that connection, without one it adds another; the id travels in the
 * address, not in the body.
 */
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

export async function testConnection({ id }: Connection): Promise<void> {
  // Reads the store anew each time, or tests running side by side would wipe out each other's
  // results.
  const tell = (tested: Tested) => connections.set({ tests: { ...connections.get().tests, [id]: tested } });
  tell({ says: 'Testing…' });
  // A lost line and a body that isn't JSON both become null, which ends as "The server did not
  // answer".
  const response = await fetch(`${addressOf(id)}/test`).catch(() => null);
  const answer = (await response?.json().catch(() => null)) as SourceTest | SourceFailure | null;
  if (answer && response?.ok && 'ok' in answer) tell(found(answer));
  else
    tell({
      says: (answer as SourceFailure | null)?.error ?? 'The server did not answer',
      failed: true,
      ...hintIn(answer),
    });
}

const hintIn = (answer: object | null) => (answer && 'hint' in answer ? { hint: String(answer.hint) } : {});

/**
 * This `ok` is the source's own answer; `response.ok` before it was the server's.
 */
function found({ ok, status, inputCount, clipCount }: SourceTest): Tested {
  if (!ok) return { says: status === 401 ? 'It refuses user and password' : `It answered ${status}`, failed: true };
  const parts = [count(inputCount, 'input'), count(clipCount, 'clip')].filter(Boolean);
  return { says: parts.join(', ') || 'It answers' };
}

/**
 * Zero and undefined give an empty text, which `found` drops: 1 input and 0 clips read "1 input".
 */
const count = (number: number | undefined, what: string) =>
  number ? `${number} ${what}${number === 1 ? '' : 's'}` : '';
