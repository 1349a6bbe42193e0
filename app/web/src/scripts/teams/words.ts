import { parseStoredTime } from '../../../../shared/storedTime.ts';
import type { TeamRole } from './types.ts';

export const roleName = (role: TeamRole) => role.charAt(0).toUpperCase() + role.slice(1);

export const dateOf = (stored: string) => new Date(parseStoredTime(stored) ?? Number.NaN).toLocaleDateString();
