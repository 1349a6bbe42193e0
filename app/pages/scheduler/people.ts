/*
 * Turns the people of a booking into editable lines and back; one name is kept as a string,
 * several as a list.
 */
import type { Block } from './model.ts';

type Roles = Block['teamRoles'];

/** A line for each person. */
export const linesOf = (roles: Roles) =>
  Object.entries(roles)
    .flatMap(([role, names]) => [names].flat().map((name) => (name ? `${role}: ${name}` : role)))
    .join('\n');

export function rolesOf(text: string): Roles {
  const roles = new Map<string, string[]>();
  for (const line of text.split('\n').filter((each) => each.trim())) {
    // Only the first colon divides: “Light: 18:00: Finn” gives Light and “18:00: Finn”.
    const [role = '', ...name] = line.split(':');
    roles.set(role.trim(), [...(roles.get(role.trim()) ?? []), name.join(':').trim()]);
  }
  return Object.fromEntries([...roles].map(([role, names]) => [role, names.length === 1 ? names[0]! : names]));
}
