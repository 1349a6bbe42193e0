/*
 * Turns a team role into its label: "owner" becomes "Owner".
 */
import type { TeamRole } from '../../../../shared/teamRoles.ts';

export const roleName = (role: TeamRole) => role.charAt(0).toUpperCase() + role.slice(1);
