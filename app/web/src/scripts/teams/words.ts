import type { TeamRole } from './types.ts';

export const roleName = (role: TeamRole) => role.charAt(0).toUpperCase() + role.slice(1);
