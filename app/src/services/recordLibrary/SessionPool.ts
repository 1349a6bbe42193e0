import { createHash } from 'node:crypto';
import { connectionError, within } from './failures.ts';
import { PinnedAgent } from './PinnedAgent.ts';
import { RecordSession } from './RecordSession.ts';
import { CONNECT_TIMEOUT_MS } from './requests.ts';
import { parseSettings, type RecordConnection } from './settings.ts';

const SESSION_IDLE_MS = 30_000;

/** Somebody's share in a session. */
export interface RecordSessionHandle
  extends Pick<RecordSession, 'settings' | 'agent' | 'token' | 'userId' | 'read' | 'write' | 'update'> {
  /** For files that are read for as long as somebody plays them: as many at once as there are readers. */
  files: PinnedAgent;
  /** Asks it, whatever was heard before. */
  isThere(): Promise<boolean>;
  close(): void;
}

interface Entry {
  users: number;
  connecting: Promise<RecordSession>;
  session?: RecordSession;
  files: PinnedAgent;
  idle?: NodeJS.Timeout | undefined;
}

/** One login for each address of a library, shared by all who need it and kept for a while after the last of them. */
export class SessionPool {
  private readonly entries = new Map<string, Entry>();

  constructor(private readonly idleMs = SESSION_IDLE_MS) {}

  /** `patient`: connects anew where the line has gone silent, which takes long when the whole address has. */
  async open(connection: RecordConnection, { patient = true } = {}): Promise<RecordSessionHandle> {
    const key = keyOf(connection);
    const known = this.entries.get(key);
    if (known?.session && !(await known.session.isThere())) {
      const isSilent = known.session.isOpen;
      this.retire(key, known);
      if (isSilent && !patient) throw connectionError('Record library does not answer');
    }
    const entry = this.entries.get(key) ?? this.begin(key, connection);
    clearTimeout(entry.idle);
    entry.users += 1;
    entry.session?.rest(false);
    try {
      return this.handleOf(key, entry, await entry.connecting);
    } catch (error) {
      entry.users -= 1;
      throw error;
    }
  }

  /** Ends with its last user: what is played through it goes on. */
  private retire(key: string, entry: Entry): void {
    if (this.entries.get(key) === entry) this.entries.delete(key);
    if (entry.users === 0) end(entry);
  }

  private begin(key: string, connection: RecordConnection): Entry {
    const settings = parseSettings(connection);
    const session = new RecordSession(settings, new PinnedAgent(settings));
    const connecting = within(CONNECT_TIMEOUT_MS, 'Record library connection timed out', session.connect(), () => {});
    const entry: Entry = {
      users: 0,
      files: new PinnedAgent(settings, null),
      connecting: connecting.then(
        () => {
          entry.session = session;
          return session;
        },
        (error) => {
          session.close();
          if (this.entries.get(key) === entry) this.entries.delete(key);
          throw error;
        },
      ),
    };
    this.entries.set(key, entry);
    return entry;
  }

  private handleOf(key: string, entry: Entry, session: RecordSession): RecordSessionHandle {
    const { settings, agent, token, userId } = session;
    let isClosed = false;
    return {
      settings,
      agent,
      token,
      userId,
      files: entry.files,
      read: (...asked) => session.read(...asked),
      write: (...asked) => session.write(...asked),
      update: (...asked) => session.update(...asked),
      isThere: () => session.isThere(0),
      close: () => {
        if (isClosed) return;
        isClosed = true;
        entry.users -= 1;
        if (entry.users === 0) this.rest(key, entry);
      },
    };
  }

  private rest(key: string, entry: Entry): void {
    if (this.entries.get(key) !== entry) {
      end(entry);
      return;
    }
    entry.session?.rest(true);
    entry.idle = setTimeout(() => this.retire(key, entry), this.idleMs).unref();
  }
}

function end({ session, files }: Entry): void {
  session?.close();
  files.destroy();
}

/** Changed settings are another session. */
function keyOf({ id, user_id, team_id, url, auth }: RecordConnection): string {
  return createHash('sha256')
    .update(JSON.stringify([id, user_id, team_id, url, auth]))
    .digest('hex');
}
