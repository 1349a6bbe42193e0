export type TeamRole = 'owner' | 'admin' | 'member';

/** Who invites, adds and removes people, and renames a team: the server lets nobody else, and the website shows them the keys. */
export const MANAGERS: readonly TeamRole[] = ['owner', 'admin'];
