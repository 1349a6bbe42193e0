/*
 * Lists users, contact messages and teams for administrators, and lets them delete an account or
 * mark a message as read. Handlers take numeric ids from the path and hand the work to one of
 * three services; the three full lists go out through answerSlices instead of one response.json
 * call. A refusal is thrown, so nothing after it in the handler runs.
 */
import type { RequestHandler } from 'express';
import type { ContactService } from '../services/ContactService.ts';
import type { TeamService } from '../services/TeamService.ts';
import type { UserService } from '../services/UserService.ts';
import { refusal } from '../utils/errors.ts';
import { leadingInteger } from '../utils/looseValues.ts';
import { answerSlices } from './answerInSlices.ts';

/** What administrators see of accounts, teams and contact messages, and do about them. */
export class AdminController {
  constructor(
    private readonly users: UserService,
    private readonly teams: TeamService,
    private readonly contacts: ContactService,
  ) {}

  readonly getUsers: RequestHandler = (_request, response) => answerSlices(response, 'users', this.users.getAllUsers());

  readonly deleteUser: RequestHandler = (request, response) => {
    const userId = leadingInteger(request.params.id);
    // The path holds text, so the parsed number is compared: caller 7 asking to delete "7" is
    // refused before any service is called.
    if (userId === request.user!.id) throw refusal('Cannot delete your own account');
    // The deletion itself goes along as a callback, so the team service can run it within its own
    // work on the account.
    const isDeleted = this.teams.deleteAccount(userId, () => this.users.deleteUser(userId));
    if (!isDeleted) throw refusal('User not found', 404);
    response.json({ success: true, message: 'User deleted successfully' });
  };

  readonly getContacts: RequestHandler = (_request, response) =>
    answerSlices(response, 'contacts', this.contacts.getAllContacts());

  readonly markContactAsRead: RequestHandler = (request, response) => {
    this.contacts.markAsRead(leadingInteger(request.params.id));
    response.json({ success: true });
  };

  readonly getTeams: RequestHandler = (_request, response) => answerSlices(response, 'teams', this.teams.getAllTeams());

  readonly getTeamMembers: RequestHandler = (request, response) => {
    response.json({ members: this.teams.getMembersOf(leadingInteger(request.params.teamId)) });
  };
}
