/*
 * Copies addresses of pages that any browser can show. The first row joins the origin of this
 * studio with a path; the second, while the team is on, builds addresses on the team's server that
 * carry its token.
 */
import { desktop } from '../../../shared/desktop.ts';
import { copyOut } from '../../state/copyOut.ts';
import { desk } from '../../state/desk.ts';

/**
 * Used for both rows, so an entry added here gets a team button as well.
 */
const PAGES = [
  { path: '/stage-timer', name: 'Stage timer' },
  { path: '/prompter', name: 'Prompter' },
];
/** No team has these. */
const OWN_PAGES = [
  { path: '/studioclock', name: 'Studio clock' },
  { path: '/music-player.html', name: 'Music remote' },
];

/** Any browser becomes a stage timer, a prompter, a clock or a remote control by its address. */
export function StageAddresses() {
  // The path starts with a slash and therefore replaces the whole path of `renderUrl`. Encoding
  // keeps a token that contains a slash in one path segment.
  const team = desk.use((state) => state.team);
  return (
    <>
      <h3>Other screens</h3>
      <p>Copy an address and open it in any browser.</p>
      <div className="line">
        {[...PAGES, ...OWN_PAGES].map(({ path, name }) => (
          <button
            type="button"
            className="button"
            key={path}
            onClick={() => copyOut(async () => (await studioOrigin()) + path)}
          >
            {name}
          </button>
        ))}
      </div>
      {!desktop && opensHereOnly(location.href) && (
        <p>They open on this computer only. Open this page by its address in the network to copy others.</p>
      )}
      {team.on && (
        <div className="line">
          {PAGES.map(({ path, name }) => (
            <button
              type="button"
              className="button"
              key={path}
              onClick={() => copyOut(() => new URL(`${path}/${encodeURIComponent(team.token)}`, team.renderUrl).href)}
            >
              {name} for the team
            </button>
          ))}
        </div>
      )}
    </>
  );
}

/**
 * The pattern is anchored, so `localhost` matches but `localhost.example` does not. An address
 * that can't be parsed counts as reachable from elsewhere.
 */
export const opensHereOnly = (address: string) =>
  /^(localhost|127\.[\d.]+|\[::1\])$/.test(URL.parse(address)?.hostname ?? '');

/**
 * Runs at each copy rather than at rendering, so the desktop is asked for its origin at the click.
 */
const studioOrigin = async () => (desktop ? (await desktop.getLocalNetworkInfo()).origin : location.origin);
