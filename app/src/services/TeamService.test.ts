/*
 * Runs TeamService with real repositories on one test database, and checks who may do what, which
 * team an account ends up in, and how invitations live and end. Each test starts from a new team
 * with an owner, an admin and a member, plus an outsider who belongs only to his own team. Actions
 * mostly go through the service; the repositories are used directly to set up states that its
 * rules would refuse or that need no check, and to read results back. Notices to accounts are
 * collected in an array instead of being sent.
 */
import assert from 'node:assert/strict';
import { after, beforeEach, test } from 'node:test';
import { openTestDatabase } from '../../../tests/support/testDatabase.ts';
import { TeamRepository } from '../repositories/TeamRepository.ts';
import { UserRepository } from '../repositories/UserRepository.ts';
import { TeamService } from './TeamService.ts';

const { database, cleanUp } = openTestDatabase();
after(cleanUp);
const users = new UserRepository(database);
const teams = new TeamRepository(database);
const service = new TeamService(teams, users);
const notices: unknown[][] = [];
// Each notice is kept as its argument list: event, invitation, account id. The empty
// cutOffFromTeam has to exist, because the service calls it for whoever leaves a team.
service.setSocketHandler({ emitToUser: (...notice) => notices.push(notice), cutOffFromTeam() {} });

const DENIED = 'Access denied: You are not a member of this team';
const NOT_ALLOWED = 'Access denied: Insufficient permissions';
const TOO_LONG = 'Names and addresses can have at most 254 characters';

const activeTeamOf = (userId: number) => users.findById(userId)?.active_team_id;
const rolesOf = (teamId: number) => teams.getMembers(teamId).map(({ email, role }) => [email, role]);
/**
 * Compares the whole message, not a part of it, but leaves the status code unchecked.
 */
const refused = (work: () => unknown, message: string) => assert.throws(work, { message });

let owner: number;
let admin: number;
let member: number;
let outsider: number;
let team: number;
let round = 0;

beforeEach(() => {
  // The database is shared by all tests, so the round number keeps the addresses of one test apart
  // from those of the next.
  round += 1;
  notices.length = 0;
  const account = (name: string) => users.create({ email: `${name}${round}@example.com`, name }).id;
  [owner, admin, member] = [account('owner'), account('admin'), account('member')];
  outsider = users.create({ email: `Outsider${round}@Example.com` }).id; // invitations are in lower case
  team = service.createTeam(owner, ' Studio ').id;
  // Added through the repository, both count as having entered the team, unlike accounts put there
  // by addUserDirectly, but their active team stays the one they had.
  teams.addMember(team, admin, 'admin');
  teams.addMember(team, member, 'member');
});

test('lets each role do what it may, and names the reason otherwise', () => {
  assert.equal(service.getTeam(team, owner)?.name, 'Studio');
  // An unknown team gives null before membership is looked at, so even an outsider gets no refusal
  // here.
  assert.equal(service.getTeam(999_999, outsider), null);
  // The calls are wrapped so that they run one by one in the loop below. As each is refused before
  // its first write, they can share one team. Some depend on the order of checks: a plain member
  // who removes the owner hears about the owner, not about his own missing role.
  const cases: [() => unknown, string][] = [
    [() => service.createTeam(owner, '   '), 'Team name is required'],
    [() => service.createTeam(owner, 'x'.repeat(255)), TOO_LONG],
    [() => service.updateTeam(team, owner, { name: 'x'.repeat(255) }), TOO_LONG],
    [() => service.getTeam(team, outsider), DENIED],
    [() => service.getTeamMembers(team, outsider), DENIED],
    [() => service.updateTeam(team, member, { name: 'Mine' }), NOT_ALLOWED],
    [() => service.deleteTeam(team, admin), NOT_ALLOWED],
    [() => service.inviteUser(team, member, 'new@example.com'), NOT_ALLOWED],
    [() => service.inviteUser(team, admin, 'new@example.com', 'owner'), 'Invalid role. Must be "admin" or "member"'],
    [() => service.getTeamInvitations(team, member), NOT_ALLOWED],
    [() => service.removeMember(team, member, member), 'Use the leave endpoint to remove yourself from a team'],
    [() => service.removeMember(team, member, owner), 'Cannot remove the team owner. Transfer ownership first.'],
    [() => service.removeMember(team, member, admin), NOT_ALLOWED],
    [() => service.removeMember(team, owner, outsider), 'User is not a member of this team'],
    [() => service.updateMemberRole(team, admin, member, 'admin'), NOT_ALLOWED],
    [
      () => service.updateMemberRole(team, owner, owner, 'member'),
      'Cannot change the owner role. Transfer ownership instead.',
    ],
    [() => service.transferOwnership(team, owner, outsider), 'New owner must be a member of the team'],
    [() => service.leaveTeam(team, owner), 'Team owner must transfer ownership before leaving'],
    [() => service.switchTeam(outsider, team), 'You are not a member of this team'],
  ];
  for (const [work, message] of cases) refused(work, message);

  // Makes a second admin, since the rule below applies only when one admin removes another.
  service.updateMemberRole(team, owner, member, 'admin');
  refused(() => service.removeMember(team, admin, member), 'Only the team owner can remove admins');
  service.removeMember(team, owner, member);
  assert.equal(rolesOf(team).length, 2);
});

test('always keeps one owner through a transfer', () => {
  // The service sets the old owner to admin first and the new one to owner last; with the same
  // account in both places, the last write has to win.
  service.transferOwnership(team, owner, owner);
  assert.equal(teams.getOwner(team)?.user_id, owner);
  service.transferOwnership(team, owner, member);
  assert.deepEqual(rolesOf(team), [
    [`member${round}@example.com`, 'owner'],
    [`owner${round}@example.com`, 'admin'],
    [`admin${round}@example.com`, 'admin'],
  ]);
  // Possible only because the transfer made him an admin: an owner can't leave.
  service.leaveTeam(team, owner);

  service.addUserDirectly(team, member, `outsider${round}@example.com`);
  // Being a member isn't enough: addUserDirectly marks the outsider as not entered, and only his
  // own switchTeam changes that.
  refused(() => service.transferOwnership(team, member, outsider), 'New owner has to open the team first');
  service.switchTeam(outsider, team);
  service.transferOwnership(team, member, outsider);
});

test('moves an account whose active team ends to its newest other one, or to none', () => {
  // Joining through the repository didn't switch him, so this is still the team he got with his
  // account.
  const personal = activeTeamOf(member);
  service.switchTeam(member, team);
  service.leaveTeam(team, member);
  assert.equal(activeTeamOf(member), personal);

  const later = service.createTeam(owner, 'Later').id;
  service.switchTeam(owner, team);
  service.switchTeam(admin, team);
  service.deleteTeam(team, owner);
  assert.equal(activeTeamOf(owner), later);
  // Anybody may put others into a team of his: that never takes over.
  service.addUserDirectly(later, owner, `admin${round}@example.com`);
  // Deleting the team moves only the account that deleted it, so the admin is left with no active
  // team. getActiveTeam then falls back to the team he last entered, and passes over the one he
  // was just put into.
  assert.deepEqual([activeTeamOf(admin), service.getActiveTeam(admin)?.name], [null, "admin's Team"]);
  teams.removeMember(later, admin);

  teams.addMember(later, admin, 'member');
  // Leaves him in one team only, so that his removal from it finds no other to move to.
  for (const { id } of service.getUserTeams(admin)) if (id !== later) teams.removeMember(id, admin);
  service.switchTeam(admin, later);
  service.removeMember(later, owner, admin);
  assert.equal(activeTeamOf(admin), null);
  assert.equal(service.getActiveTeam(admin), null);

  const [last] = service.getUserTeams(outsider);
  service.addUserDirectly(later, owner, `outsider${round}@example.com`);
  // He is in two teams by now, but only those he entered count, and the other one was never
  // opened. The switch below enters it, and the same deletion goes through.
  refused(() => service.deleteTeam(last!.id, outsider), 'Cannot delete your only team');
  service.switchTeam(outsider, later);
  service.deleteTeam(last!.id, outsider);
  assert.equal(activeTeamOf(outsider), later);
});

test('invites an address once, tells its account, and lets only that account in', () => {
  // Spaces and capitals show that the address is trimmed and put in lower case before it is stored
  // and compared.
  const invitation = service.inviteUser(team, admin, ` OUTSIDER${round}@Example.com `, 'admin');
  assert.equal(invitation.email, `outsider${round}@example.com`);
  assert.match(invitation.token, /^[0-9a-f]{64}$/);
  assert.deepEqual(notices, [
    [
      'team:invitation',
      {
        type: 'team_invitation',
        invitation_id: invitation.id,
        team_name: 'Studio',
        team_id: team,
        invited_by: 'admin',
        token: invitation.token,
        role: 'admin',
        message: `You've been invited to join "Studio" by admin`,
      },
      outsider,
    ],
  ]);
  refused(() => service.inviteUser(team, owner, invitation.email), 'An invitation has already been sent to this email');
  refused(() => service.inviteUser(team, owner, `member${round}@example.com`), 'User is already a member of this team');

  const stranger = users.create({ email: `stranger${round}@example.com` }).id;
  refused(
    () => service.acceptInvitation(invitation.token, stranger),
    'This invitation was sent to a different email address',
  );
  refused(() => service.acceptInvitation(invitation.token.toUpperCase(), outsider), 'Invalid invitation token');
  assert.equal(service.acceptInvitation(invitation.token, outsider).id, team);
  assert.equal(service.requireMembership(team, outsider).role, 'admin');
  // Acceptance is checked before membership, so he isn't told that he is already a member.
  refused(() => service.acceptInvitation(invitation.token, outsider), 'This invitation has already been accepted');
});

test('shows invitations to whom they were told, and to a later owner of the address only by their token', () => {
  const received = (userId: number, token = '') => service.getReceivedInvitations(userId, token).map(({ id }) => id);
  const told = service.inviteUser(team, owner, `outsider${round}@example.com`);
  assert.deepEqual(received(outsider), [told.id]);
  // The invitation is found both by account and by token, but must be listed once.
  assert.deepEqual(received(outsider, told.token), [told.id]);
  assert.deepEqual(received(member, told.token), []);
  refused(() => service.cancelInvitation(told.id, member), NOT_ALLOWED);
  // The invited account may decline without any role in the team; the member above is neither
  // invited nor a manager.
  service.cancelInvitation(told.id, outsider);
  assert.deepEqual(received(outsider), []);

  const email = `newcomer${round}@example.com`;
  const early = service.inviteUser(team, owner, email);
  // Both rows would otherwise be written at almost the same moment. A minute back, the invitation
  // clearly comes before the account, which then has to show the token.
  const backdate = "UPDATE team_invitations SET created_at = datetime('now', '-1 minute') WHERE id = ?";
  database.getDb().prepare(backdate).run(early.id);
  const newcomer = users.create({ email }).id;
  assert.deepEqual(received(newcomer), []);
  assert.deepEqual(received(newcomer, early.token), [early.id]);
  service.acceptInvitation(early.token, newcomer);
  assert.deepEqual(received(newcomer, early.token), []);
});

test('ends an invitation after seven days and purges it when invitations are listed', (t) => {
  const invitation = service.inviteUser(team, owner, `outsider${round}@example.com`);
  const accepted = service.inviteUser(team, owner, `guest${round}@example.com`);
  teams.acceptInvitation(accepted.id);
  const expiry = Date.parse(invitation.expires_at);
  // One millisecond past the end, because an invitation still holds at the very moment it expires.
  // Only Date is replaced.
  t.mock.timers.enable({ apis: ['Date'], now: expiry + 1 });
  refused(() => service.acceptInvitation(invitation.token, outsider), 'This invitation has expired');
  assert.deepEqual(service.getReceivedInvitations(outsider, invitation.token), []);
  // An expired invitation still blocks a new one to its address until a listing purges it, as the
  // next call does.
  refused(() => service.inviteUser(team, owner, invitation.email), 'An invitation has already been sent to this email');
  assert.deepEqual(service.getTeamInvitations(team, owner), []);
  assert.equal(teams.findInvitationById(invitation.id), undefined);
  // The purge must spare accepted invitations.
  assert.ok(teams.findInvitationById(accepted.id));
});
