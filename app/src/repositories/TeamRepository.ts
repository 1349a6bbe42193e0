/*
 * Reads and writes teams, their members and the invitations to them. A team gets its broadcast
 * token when it is created, its members carry a role and a mark of whether they have entered, and
 * an invitation stays pending until accepted_at is set. The methods check no permissions, and
 * steps that belong together, such as creating a team and adding its owner, are made one by
 * passing them to atomically. Shared pieces of SQL at the top keep the joined queries alike.
 */
import type { TeamRole } from '../../shared/teamRoles.ts';
import type { Connection } from '../database/connection.ts';
import type { DatabaseService } from '../database/DatabaseService.ts';
import { ENTERED_LAST, newToken } from '../database/personalTeam.ts';
import { type Place, pagesOf } from './pagesOf.ts';
import type { UserRecord } from './UserRepository.ts';

/**
 * No invitation can be typed to make somebody an owner.
 */
export type InvitedRole = Exclude<TeamRole, 'owner'>;

export interface TeamRecord {
  id: number;
  name: string;
  broadcast_token: string;
  created_at: string;
  updated_at: string;
}

/** A team as one of its members sees it. */
export interface TeamWithRole extends TeamRecord {
  role: TeamRole;
}

export interface TeamMembership {
  id: number;
  team_id: number;
  user_id: number;
  role: TeamRole;
  joined_at: string;
}

export interface TeamMemberEntry extends TeamMembership {
  email: string;
  name: string;
}

export interface UserTeamEntry {
  id: number;
  name: string;
  broadcast_token: string;
  created_at: string;
  role: TeamRole;
  joined_at: string;
  member_count: number;
}

/** A team as administrators see it; an account may have gone and left its team without an owner. */
export interface TeamOverview extends TeamRecord {
  owner_email: string | null;
  owner_name: string | null;
  member_count: number;
}

export interface TeamInvitation {
  id: number;
  team_id: number;
  email: string;
  role: InvitedRole;
  token: string;
  invited_by: number;
  created_at: string;
  expires_at: string;
  accepted_at: string | null;
}

export interface InvitationWithInviter extends TeamInvitation {
  invited_by_name: string;
  invited_by_email: string;
}

/** An invitation as the invited account sees it. */
export interface ReceivedInvitation extends InvitationWithInviter {
  team_name: string;
}

export type NewInvitation = Pick<TeamInvitation, 'team_id' | 'email' | 'role' | 'token' | 'invited_by' | 'expires_at'>;

const PAGE = 200;
/**
 * The id names its table because users, joined in MEMBER_ENTRIES, has an id as well; SQLite
 * refuses a column name that fits two joined tables.
 */
const MEMBERSHIP = 'team_members.id, team_id, user_id, role, joined_at';
/**
 * Counts in a query of its own, for each team of the query around it, which has to call its table
 * teams. In getUserTeams the outer rows are the account's own memberships alone, so a plain count
 * there would miss the other members.
 */
const MEMBER_COUNT = '(SELECT count(*) FROM team_members AS members WHERE members.team_id = teams.id) AS member_count';
/**
 * Ends inside its WHERE, so that getOwner can append an AND and getMembers an ORDER BY. The one
 * parameter is the team's id.
 */
const MEMBER_ENTRIES = `
  SELECT ${MEMBERSHIP}, users.email, users.name
  FROM team_members JOIN users ON users.id = team_members.user_id
  WHERE team_members.team_id = ?`;

/**
 * Callers append their own WHERE. As these are inner joins, an invitation appears only while its
 * team and its inviter both have a row.
 */
const RECEIVED_INVITATIONS = `
  SELECT team_invitations.*, teams.name AS team_name,
    users.name AS invited_by_name, users.email AS invited_by_email
  FROM team_invitations
  JOIN teams ON teams.id = team_invitations.team_id
  JOIN users ON users.id = team_invitations.invited_by`;

/** The rows of teams, memberships and invitations; who may do what is the team service's business. */
export class TeamRepository {
  private readonly db: Connection;

  constructor(database: DatabaseService) {
    this.db = database.getDb();
  }

  /** Several writes as one: a failure in the middle leaves nothing of them. */
  atomically<T>(work: () => T): T {
    // The first call wraps the work and the second runs it. The work has to be synchronous, as the
    // transaction ends when it returns.
    return this.db.transaction(work)();
  }

  /**
   * RETURNING hands back the row with the columns that the database filled in, so no second read
   * is needed. An insert that fails throws, hence the result is never undefined.
   */
  create(name: string): TeamRecord {
    return this.db
      .prepare<[string, string], TeamRecord>('INSERT INTO teams (name, broadcast_token) VALUES (?, ?) RETURNING *')
      .get(name, newToken())!;
  }

  findById(teamId: number): TeamRecord | undefined {
    return this.db.prepare<[number], TeamRecord>('SELECT * FROM teams WHERE id = ?').get(teamId);
  }

  findByBroadcastToken(token: string): TeamRecord | undefined {
    return this.db.prepare<[string], TeamRecord>('SELECT * FROM teams WHERE broadcast_token = ?').get(token);
  }

  /**
   * Without a name nothing is written, and updated_at stays too. An empty string does count as a
   * name.
   */
  update(teamId: number, { name }: { name?: string }): void {
    if (name === undefined) return;
    this.db.prepare('UPDATE teams SET name = ?, updated_at = CURRENT_TIMESTAMP WHERE id = ?').run(name, teamId);
  }

  delete(teamId: number): void {
    this.db.prepare('DELETE FROM teams WHERE id = ?').run(teamId);
  }

  /** Whoever was put in by others has not entered yet. */
  addMember(teamId: number, userId: number, role: TeamRole, { entered = true } = {}): void {
    // SQLite has no booleans: entered is stored as 1 or 0, which hasEntered compares with 1.
    this.db
      .prepare('INSERT INTO team_members (team_id, user_id, role, entered) VALUES (?, ?, ?, ?)')
      .run(teamId, userId, role, Number(entered));
  }

  enter(teamId: number, userId: number): void {
    this.db.prepare('UPDATE team_members SET entered = 1 WHERE team_id = ? AND user_id = ?').run(teamId, userId);
  }

  /**
   * False for a member who has not entered yet as well as for somebody who is no member;
   * findMember tells the two apart.
   */
  hasEntered(teamId: number, userId: number): boolean {
    const entered = 'SELECT 1 FROM team_members WHERE team_id = ? AND user_id = ? AND entered = 1';
    return this.db.prepare(entered).get(teamId, userId) !== undefined;
  }

  removeMember(teamId: number, userId: number): void {
    this.db.prepare('DELETE FROM team_members WHERE team_id = ? AND user_id = ?').run(teamId, userId);
  }

  updateMemberRole(teamId: number, userId: number, role: TeamRole): void {
    this.db.prepare('UPDATE team_members SET role = ? WHERE team_id = ? AND user_id = ?').run(role, teamId, userId);
  }

  findMember(teamId: number, userId: number): TeamMembership | undefined {
    return this.db
      .prepare<[number, number], TeamMembership>(
        `SELECT ${MEMBERSHIP} FROM team_members WHERE team_id = ? AND user_id = ?`,
      )
      .get(teamId, userId);
  }

  /** The owner first, then admins, then members; each in the order they joined. */
  getMembers(teamId: number): TeamMemberEntry[] {
    return this.db
      .prepare<[number], TeamMemberEntry>(
        `${MEMBER_ENTRIES}
        ORDER BY CASE role WHEN 'owner' THEN 1 WHEN 'admin' THEN 2 ELSE 3 END, joined_at, team_members.id`,
      )
      .all(teamId);
  }

  /** Every team, the newest first, a page at a time. */
  findAll(): Iterable<TeamOverview[]> {
    // Each page goes on below the last row of the one before instead of counting an offset, so
    // teams created meanwhile shift nothing. After a row with date D and id 7 comes id 6 of the
    // same D, or else an earlier date. The limit sits inside, so that owners and counts are looked
    // up for one page only. The order is repeated outside because a join doesn't promise to keep
    // it.
    const before = this.db.prepare<Place, TeamOverview>(`
      SELECT teams.*, owners.email AS owner_email, owners.name AS owner_name, ${MEMBER_COUNT}
      FROM (
        SELECT * FROM teams WHERE coalesce(created_at, '') <= @date AND (coalesce(created_at, ''), id) < (@date, @id)
        ORDER BY coalesce(created_at, '') DESC, id DESC LIMIT ${PAGE}) AS teams
      LEFT JOIN team_members AS ownerships ON ownerships.team_id = teams.id AND ownerships.role = 'owner'
      LEFT JOIN users AS owners ON owners.id = ownerships.user_id
      ORDER BY coalesce(teams.created_at, '') DESC, teams.id DESC`);
    // The tilde sorts after every digit, so the first page starts above any date. A missing date
    // counts as an empty text in both the query and the place, which puts such teams last.
    return pagesOf(({ created_at, id }) => before.all({ date: created_at ?? '', id }), { created_at: '~', id: 0 });
  }

  /** The account's teams, the one joined last first. */
  getUserTeams(userId: number): UserTeamEntry[] {
    return this.db
      .prepare<[number], UserTeamEntry>(
        `SELECT teams.id, teams.name, broadcast_token, teams.created_at, role, joined_at, ${MEMBER_COUNT}
        FROM team_members JOIN teams ON teams.id = team_members.team_id
        WHERE user_id = ?
        ORDER BY joined_at DESC, team_members.id DESC`,
      )
      .all(userId);
  }

  /**
   * The default of 0 leaves out no team, as SQLite hands out ids from 1 on. The imported
   * ENTERED_LAST completes the query, and only its first row is taken.
   */
  newestEntered(userId: number, besides = 0): TeamWithRole | undefined {
    const sql = `SELECT teams.*, role FROM team_members JOIN teams ON teams.id = team_members.team_id
      WHERE user_id = ? AND team_id <> ? AND ${ENTERED_LAST}`;
    return this.db.prepare<[number, number], TeamWithRole>(sql).get(userId, besides);
  }

  /**
   * A count gives one row even when it is 0, so the result is there for an account that owns
   * nothing; pluck takes the bare number out of the row.
   */
  countOwned(userId: number): number {
    const owned = "SELECT count(*) FROM team_members WHERE user_id = ? AND role = 'owner'";
    return this.db.prepare<[number], number>(owned).pluck().get(userId)!;
  }

  getOwner(teamId: number): TeamMemberEntry | undefined {
    return this.db.prepare<[number], TeamMemberEntry>(`${MEMBER_ENTRIES} AND role = 'owner'`).get(teamId);
  }

  createInvitation(invitation: NewInvitation): TeamInvitation {
    return this.db
      .prepare<[NewInvitation], TeamInvitation>(
        `INSERT INTO team_invitations (team_id, email, role, token, invited_by, expires_at)
        VALUES (@team_id, @email, @role, @token, @invited_by, @expires_at) RETURNING *`,
      )
      .get(invitation)!;
  }

  findInvitationById(invitationId: number): TeamInvitation | undefined {
    return this.db.prepare<[number], TeamInvitation>('SELECT * FROM team_invitations WHERE id = ?').get(invitationId);
  }

  /**
   * Accepted and expired invitations are found too; accepted_at and expires_at tell the caller
   * which they are.
   */
  findInvitationByToken(token: string): ReceivedInvitation | undefined {
    return this.db.prepare<[string], ReceivedInvitation>(`${RECEIVED_INVITATIONS} WHERE token = ?`).get(token);
  }

  /** What an address was invited to since it has had its account, the newest first. */
  getInvitationsTo({ email, created_at }: Pick<UserRecord, 'email' | 'created_at'>): ReceivedInvitation[] {
    // The address is put in lower case before the comparison, so only invitations stored in lower
    // case are found. The dates are compared as texts and need the same format in both tables.
    return this.db
      .prepare<[string, string], ReceivedInvitation>(
        `${RECEIVED_INVITATIONS}
        WHERE team_invitations.email = ? AND team_invitations.created_at >= ?
        ORDER BY team_invitations.created_at DESC, team_invitations.id DESC`,
      )
      .all(email.toLowerCase(), created_at);
  }

  /** The invitations nobody has accepted yet, newest first; expired ones too until they are purged. */
  getTeamInvitations(teamId: number): InvitationWithInviter[] {
    return this.db
      .prepare<[number], InvitationWithInviter>(
        `SELECT team_invitations.*, users.name AS invited_by_name, users.email AS invited_by_email
        FROM team_invitations JOIN users ON users.id = team_invitations.invited_by
        WHERE team_id = ? AND accepted_at IS NULL
        ORDER BY team_invitations.created_at DESC, team_invitations.id DESC`,
      )
      .all(teamId);
  }

  /**
   * The row stays, but with accepted_at set it drops out of getTeamInvitations and is spared by
   * deleteExpiredInvitations.
   */
  acceptInvitation(invitationId: number): void {
    this.db.prepare('UPDATE team_invitations SET accepted_at = CURRENT_TIMESTAMP WHERE id = ?').run(invitationId);
  }

  deleteInvitation(invitationId: number): void {
    this.db.prepare('DELETE FROM team_invitations WHERE id = ?').run(invitationId);
  }

  /** Purges the expired pending invitations of all teams; instants are compared, not their texts. */
  deleteExpiredInvitations(): void {
    // As texts, 2024-05-01T10:00:00.000Z would come after 2024-05-01 12:00:00, because T sorts
    // after a blank, though it is two hours earlier. An expiry that julianday can't read gives
    // null, and that row stays.
    this.db
      .prepare('DELETE FROM team_invitations WHERE accepted_at IS NULL AND julianday(expires_at) < julianday(?)')
      .run(new Date().toISOString());
  }
}
