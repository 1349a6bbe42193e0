/*
 * Draws a button that switches the lock of a library's address, and a sentence on what the present
 * state means. It keeps no state: the route comes in as a prop, and a click asks lockRoute for the
 * opposite.
 */
import { Lock, LockOpen } from 'lucide-react';
import type { RecordRouteStatus } from '../../../../shared/recordLibrary.ts';
import { lockRoute } from '../../../shared/media/connections.ts';

/** In the operator's words. */
export const routeName = ({ active }: RecordRouteStatus) => (active === 'vpn' ? 'Second address' : 'Main address');

/** Keeps the address in use of a library that has two, as long as a broadcast lasts. */
export function RouteLock({ id, route }: { id: number; route: RecordRouteStatus }) {
  // The button is disabled only when no address is active and nothing is locked, so an existing
  // lock can still be released.
  const { active, locked } = route;
  const name = routeName(route);
  return (
    <div className="line route">
      <button
        type="button"
        className="button"
        aria-pressed={locked}
        disabled={!active && !locked}
        onClick={() => lockRoute(id, !locked)}
      >
        {locked ? <Lock size="1.2em" /> : <LockOpen size="1.2em" />}
        {locked ? `${name} locked` : 'Lock for a broadcast'}
      </button>
      <small>{explain(route)}</small>
    </div>
  );
}

/**
 * `active` has to be tested before routeName is used, which answers "Main address" for everything
 * but `vpn`, even for no address.
 */
function explain(route: RecordRouteStatus): string {
  if (route.locked) return 'It won’t change during the broadcast. Unlock it to edit this source.';
  return route.active ? `${routeName(route)} is in use.` : 'A test tells which address answers.';
}
