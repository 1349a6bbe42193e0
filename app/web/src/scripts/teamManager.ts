import { offer } from './page.ts';
import * as invitations from './teams/receivedInvitations.ts';
import * as changes from './teams/teamChanges.ts';
import * as details from './teams/teamDetails.ts';
import * as list from './teams/teamList.ts';

// The teams' half of the workspace: what its markup calls, by name.
offer({ ...list, ...details, ...changes, ...invitations });

list.loadTeams();
invitations.watchInvitations();
