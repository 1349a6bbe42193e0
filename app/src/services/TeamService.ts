import { randomBytes } from 'node:crypto';
import type { InvitationNotice } from '../../shared/hubEvents.ts';
import { parseStoredTime } from '../../shared/storedTime.ts';
import { MANAGERS, type TeamRole } from '../../shared/teamRoles.ts';
import type {
  InvitationWithInviter,
  InvitedRole,
  ReceivedInvitation,
  TeamInvitation,
  TeamMemberEntry,
  TeamMembership,
  TeamOverview,
  TeamRecord,
  TeamRepository,
  TeamWithRole,
  UserTeamEntry,
} from '../repositories/TeamRepository.ts';
import type { UserRecord, UserRepository } from '../repositories/UserRepository.ts';
import { refusal } from '../utils/errors.ts';
import type { Keeper } from '../utils/files/accountFolders.ts';
import { refuseLongNames } from '../utils/files/refuseLongNames.ts';

/** What the hub does for the service: reach one account's pages, and let it neither hear a team any more nor play there. */
interface UserNotifier {
  emitToUser(event: 'team:invitation', invitation: InvitationNotice, userId: number): void;
  cutOffFromTeam(userId: number, broadcastToken: string): void;
}

/** The files of an account or a team, which come and go with it. */
interface Files {
  beginEmpty(keeper: Keeper): void;
  remove(keeper: Keeper): Promise<void>;
}

const INVITATION_DAYS = 7;
/** What somebody keeps is counted for all teams that he owns. */
const MOST_OWNED = 1000;

const ALREADY_MEMBER = 'You are already a member of this team';
const NOT_A_MEMBER = 'You are not a member of this team';
const USER_NOT_A_MEMBER = 'User is not a member of this team';
const USER_ALREADY_MEMBER = 'User is already a member of this team';

/** The rules of teams. Every check stands before the first write, and the writes of one operation are one. */
export class TeamService {
  private notifier?: UserNotifier;

  constructor(
    private readonly teams: TeamRepository,
    private readonly users: UserRepository,
    private readonly files?: Files,
  ) {
    users.onCreated = ({ id, active_team_id }) => {
      files?.beginEmpty({ userId: id });
      files?.beginEmpty({ teamId: active_team_id! });
    };
  }

  setSocketHandler(notifier: UserNotifier): void {
    this.notifier = notifier;
  }

  createTeam(userId: number, name: string): TeamWithRole {
    const trimmed = name.trim();
    if (!trimmed) throw refusal('Team name is required');
    refuseLongNames(trimmed);
    if (this.teams.countOwned(userId) >= MOST_OWNED) throw refusal('You own too many teams', 413);
    const team = this.teams.atomically(() => {
      const created = this.teams.create(trimmed);
      this.teams.addMember(created.id, userId, 'owner');
      this.users.updateActiveTeam(userId, created.id);
      return created;
    });
    this.files?.beginEmpty({ teamId: team.id });
    return { ...team, role: 'owner' };
  }

  getTeam(teamId: number, userId: number): TeamWithRole | null {
    const team = this.teams.findById(teamId);
    return team ? { ...team, role: this.requireMembership(teamId, userId).role } : null;
  }

  getUserTeams(userId: number): UserTeamEntry[] {
    return this.teams.getUserTeams(userId);
  }

  updateTeam(teamId: number, userId: number, updates: { name?: string }): void {
    this.requireRole(teamId, userId, MANAGERS);
    refuseLongNames(updates.name ?? '');
    this.teams.update(teamId, updates);
  }

  deleteTeam(teamId: number, userId: number): void {
    this.requireRole(teamId, userId, ['owner']);
    if (!this.teams.newestEntered(userId, teamId)) throw refusal('Cannot delete your only team');
    const members = this.teams.getMembers(teamId).map(({ user_id }) => user_id);
    this.endMembership(teamId, userId, () => this.teams.delete(teamId), members);
  }

  /** For administrators, as `getMembersOf`: neither asks whether somebody is a member. */
  getAllTeams(): Iterable<TeamOverview[]> {
    return this.teams.findAll();
  }

  getMembersOf(teamId: number): TeamMemberEntry[] {
    return this.teams.getMembers(teamId);
  }

  getTeamMembers(teamId: number, userId: number): TeamMemberEntry[] {
    this.requireMembership(teamId, userId);
    return this.teams.getMembers(teamId);
  }

  inviteUser(teamId: number, inviterId: number, email: string, role: string = 'member'): TeamInvitation {
    this.requireRole(teamId, inviterId, MANAGERS);
    const invitedRole = requireInvitedRole(role);
    const address = email.toLowerCase().trim();
    const invitee = this.users.findByAddress(address);
    if (invitee && this.teams.findMember(teamId, invitee.id)) throw refusal(USER_ALREADY_MEMBER);
    if (this.teams.getTeamInvitations(teamId).some((pending) => pending.email === address)) {
      throw refusal('An invitation has already been sent to this email');
    }
    const invitation = this.teams.createInvitation({
      team_id: teamId,
      email: address,
      role: invitedRole,
      token: randomBytes(32).toString('hex'),
      invited_by: inviterId,
      expires_at: invitationExpiry(),
    });
    console.log(`[TeamService] Invitation ${invitation.id} created for ${address}`);
    this.notifyInvitee(invitation, invitee);
    return invitation;
  }

  private notifyInvitee(invitation: TeamInvitation, invitee: UserRecord | undefined): void {
    if (!invitee || !this.notifier) {
      console.log(`[TeamService] No notice sent for invitation ${invitation.id}`);
      return;
    }
    const team = this.teams.findById(invitation.team_id)!;
    const inviter = this.users.findById(invitation.invited_by)!;
    const invitedBy = inviter.name || inviter.email;
    const notice: InvitationNotice = {
      type: 'team_invitation',
      invitation_id: invitation.id,
      team_name: team.name,
      team_id: team.id,
      invited_by: invitedBy,
      token: invitation.token,
      role: invitation.role,
      message: `You've been invited to join "${team.name}" by ${invitedBy}`,
    };
    this.notifier.emitToUser('team:invitation', notice, invitee.id);
  }

  addUserDirectly(teamId: number, adminId: number, email: string): UserRecord {
    this.requireRole(teamId, adminId, MANAGERS);
    const user = this.users.findByAddress(email.toLowerCase().trim());
    if (!user) throw refusal('User not found. They must have a Torva account first.');
    if (this.teams.findMember(teamId, user.id)) throw refusal(USER_ALREADY_MEMBER);
    this.teams.addMember(teamId, user.id, 'member', { entered: false });
    return user;
  }

  acceptInvitation(token: string, userId: number): TeamRecord {
    const invitation = this.teams.findInvitationByToken(token);
    if (!invitation) throw refusal('Invalid invitation token');
    if (invitation.accepted_at) throw refusal('This invitation has already been accepted');
    if (hasExpired(invitation)) throw refusal('This invitation has expired');
    if (!this.isInvited(invitation, userId)) {
      throw refusal('This invitation was sent to a different email address', 403);
    }
    if (this.teams.findMember(invitation.team_id, userId)) throw refusal(ALREADY_MEMBER);
    return this.teams.atomically(() => {
      this.teams.addMember(invitation.team_id, userId, invitation.role);
      this.teams.acceptInvitation(invitation.id);
      return this.teams.findById(invitation.team_id)!;
    });
  }

  /** Accounts whose addresses differ in capitals alone are different people: one of them was meant. */
  private isInvited({ email }: TeamInvitation, userId: number): boolean {
    return this.users.findByAddress(email)?.id === userId;
  }

  /**
   * What an account can accept or decline. Addresses aren't verified: whoever took one after it was invited has to know
   * the token, from the inviter.
   */
  getReceivedInvitations(userId: number, token: string): ReceivedInvitation[] {
    const told = this.teams.getInvitationsTo(this.users.findById(userId)!);
    const handed = this.teams.findInvitationByToken(token);
    const known = handed && told.every(({ id }) => id !== handed.id) ? [handed, ...told] : told;
    return known.filter(
      (invitation) =>
        !invitation.accepted_at &&
        !hasExpired(invitation) &&
        this.isInvited(invitation, userId) &&
        !this.teams.findMember(invitation.team_id, userId),
    );
  }

  /** Takes it back, or declines it. */
  cancelInvitation(invitationId: number, userId: number): void {
    const invitation = this.teams.findInvitationById(invitationId);
    if (!invitation) throw refusal('Invitation not found', 404);
    if (!this.isInvited(invitation, userId)) this.requireRole(invitation.team_id, userId, MANAGERS);
    this.teams.deleteInvitation(invitationId);
  }

  getTeamInvitations(teamId: number, userId: number): InvitationWithInviter[] {
    this.requireRole(teamId, userId, MANAGERS);
    this.teams.deleteExpiredInvitations();
    return this.teams.getTeamInvitations(teamId);
  }

  removeMember(teamId: number, userId: number, targetUserId: number): void {
    if (userId === targetUserId) throw refusal('Use the leave endpoint to remove yourself from a team');
    const target = this.requireTarget(teamId, targetUserId);
    if (target.role === 'owner') throw refusal('Cannot remove the team owner. Transfer ownership first.');
    const caller = this.requireRole(teamId, userId, MANAGERS);
    if (caller.role === 'admin' && target.role === 'admin') throw refusal('Only the team owner can remove admins', 403);
    this.endMembership(teamId, targetUserId, () => this.teams.removeMember(teamId, targetUserId));
  }

  updateMemberRole(teamId: number, userId: number, targetUserId: number, newRole: string): void {
    const role = requireInvitedRole(newRole);
    this.requireRole(teamId, userId, ['owner']);
    const target = this.requireTarget(teamId, targetUserId);
    if (target.role === 'owner') throw refusal('Cannot change the owner role. Transfer ownership instead.');
    this.teams.updateMemberRole(teamId, targetUserId, role);
  }

  transferOwnership(teamId: number, currentOwnerId: number, newOwnerId: number): void {
    this.requireRole(teamId, currentOwnerId, ['owner']);
    if (!this.teams.findMember(teamId, newOwnerId)) throw refusal('New owner must be a member of the team');
    // Anybody may have put him there, and an owner's font and colours are seen on the team's outputs.
    if (!this.hasEntered(teamId, newOwnerId)) throw refusal('New owner has to open the team first');
    this.teams.atomically(() => {
      this.teams.updateMemberRole(teamId, currentOwnerId, 'admin');
      // Last, so that a transfer to oneself ends with an owner.
      this.teams.updateMemberRole(teamId, newOwnerId, 'owner');
    });
  }

  leaveTeam(teamId: number, userId: number): void {
    const membership = this.teams.findMember(teamId, userId);
    if (!membership) throw refusal(NOT_A_MEMBER, 403);
    if (membership.role === 'owner') throw refusal('Team owner must transfer ownership before leaving');
    this.endMembership(teamId, userId, () => this.teams.removeMember(teamId, userId));
  }

  /** An account whose active team ends moves to the one it entered last, or to none: anybody may have put it into others. */
  private endMembership(teamId: number, userId: number, end: () => void, leaving = [userId]): void {
    const token = this.teams.findById(teamId)?.broadcast_token;
    this.teams.atomically(() => {
      const wasActive = this.users.findById(userId)?.active_team_id === teamId;
      end();
      if (wasActive) this.users.updateActiveTeam(userId, this.teams.newestEntered(userId)?.id ?? null);
    });
    if (token) for (const account of leaving) this.notifier?.cutOffFromTeam(account, token);
    this.deleteIfEmpty(teamId);
  }

  /** Nobody could come into it any more, or delete what it keeps. */
  private deleteIfEmpty(teamId: number): void {
    if (this.teams.getMembers(teamId).length > 0) return;
    this.teams.delete(teamId);
    void this.files?.remove({ teamId });
  }

  /** What an account has on air for its teams goes with it, and so do its files. False when there is no such account. */
  deleteAccount(userId: number, end: () => boolean): boolean {
    const teams = this.teams.getUserTeams(userId);
    if (!end()) return false;
    void this.files?.remove({ userId });
    for (const { id, broadcast_token: token } of teams) {
      this.notifier?.cutOffFromTeam(userId, token);
      this.deleteIfEmpty(id);
    }
    return true;
  }

  switchTeam(userId: number, teamId: number): TeamRecord {
    const team = this.teams.findById(teamId);
    if (!team || !this.teams.findMember(teamId, userId)) throw refusal(NOT_A_MEMBER, 403);
    this.teams.enter(teamId, userId);
    this.users.updateActiveTeam(userId, teamId);
    return team;
  }

  /** Whether an account is in a team by its own doing. Anybody may put others into a team of his, unasked. */
  hasEntered(teamId: number, userId: number): boolean {
    return this.teams.hasEntered(teamId, userId);
  }

  /** The team that an account works in, whatever it does: the active one, else the one that it entered last. */
  getActiveTeam(userId: number): TeamWithRole | null {
    const teamId = this.users.findById(userId)?.active_team_id;
    const team = teamId ? this.teams.findById(teamId) : undefined;
    const membership = team && this.teams.findMember(team.id, userId);
    return membership ? { ...team, role: membership.role } : (this.teams.newestEntered(userId) ?? null);
  }

  /** The team that an account broadcasts for. Whoever names one means no other. */
  broadcastingTeam(userId: number, requestedToken?: string): TeamWithRole | UserTeamEntry | null {
    if (!requestedToken) return this.getActiveTeam(userId);
    return this.getUserTeams(userId).find((team) => team.broadcast_token === requestedToken) ?? null;
  }

  requireMembership(teamId: number, userId: number): TeamMembership {
    const membership = this.teams.findMember(teamId, userId);
    if (!membership) throw refusal('Access denied: You are not a member of this team', 403);
    return membership;
  }

  requireRole(teamId: number, userId: number, allowed: readonly TeamRole[]): TeamMembership {
    const membership = this.requireMembership(teamId, userId);
    if (!allowed.includes(membership.role)) throw refusal('Access denied: Insufficient permissions', 403);
    return membership;
  }

  private requireTarget(teamId: number, userId: number): TeamMembership {
    const target = this.teams.findMember(teamId, userId);
    if (!target) throw refusal(USER_NOT_A_MEMBER, 404);
    return target;
  }
}

function requireInvitedRole(role: string): InvitedRole {
  if (role !== 'admin' && role !== 'member') throw refusal('Invalid role. Must be "admin" or "member"');
  return role;
}

const hasExpired = ({ expires_at }: TeamInvitation) => (parseStoredTime(expires_at) ?? 0) < Date.now();

/** The same clock time seven days on, also across a change of summer time. */
function invitationExpiry(): string {
  const expiry = new Date();
  expiry.setDate(expiry.getDate() + INVITATION_DAYS);
  return expiry.toISOString();
}
