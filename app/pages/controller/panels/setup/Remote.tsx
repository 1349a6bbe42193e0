/*
 * Gathers what another device needs to control this desk or to show its outputs: Stream Deck
 * profiles, addresses of the team outputs and of other screens, and links to the desk's own
 * outputs. The team comes from the desk store, the network from the desktop program. In a plain
 * browser there is no `desktop`: the network stays undefined, and the links to the desk's own
 * outputs appear.
 */
import { useEffect, useState } from 'react';
import type { LocalNetwork } from '../../../../shared/desktop.ts';
import { desktop } from '../../../shared/desktop.ts';
import { copyOut } from '../../state/copyOut.ts';
import { desk } from '../../state/desk.ts';
import { opensHereOnly, StageAddresses } from './StageAddresses.tsx';

/** Ways to reach this desk from elsewhere. */
export function Remote() {
  // `renderUrl` is the address of output 1 and serves as the pattern for both: an address ending
  // in `render1` is copied unchanged for output 1 and with `render2` for output 2.
  const team = desk.use((state) => state.team);
  // Only a reported loopback hides the profile for another computer; while the network is unknown,
  // the link is offered.
  const network = useNetwork();
  return (
    <>
      <h3>Stream Deck</h3>
      <p>
        Four keys play the selected row in and out and move through the rundown. Open the file with the Stream Deck app.
      </p>
      <div className="line">
        <a className="button" href="/api/streamdeck/profile/local" download>
          For this computer
        </a>
        {network?.isLoopback ? (
          <small>For another computer: connect this one to a network first.</small>
        ) : (
          <a className="button" href="/api/streamdeck/profile" download>
            For another computer
          </a>
        )}
      </div>
      <h3>Team outputs</h3>
      {team.on ? (
        <>
          <div className="line">
            {[1, 2].map((output) => (
              <button
                type="button"
                className="button"
                key={output}
                onClick={() => copyOut(team.renderUrl.replace('render1', `render${output}`))}
              >
                Copy address of output {output}
              </button>
            ))}
          </div>
          {opensHereOnly(team.renderUrl) && (
            <p>They open on this computer only, as the Torva service that it signs in to runs here.</p>
          )}
        </>
      ) : (
        <p>Switch on the team broadcast to get addresses that show the outputs in any browser.</p>
      )}
      <StageAddresses />
      {!desktop && (
        <>
          <h3>Outputs of this desk</h3>
          <div className="line">
            {[1, 2].map((output) => (
              <a className="button" key={output} href={`/${output}`} target="_blank" rel="noreferrer">
                Open output {output}
              </a>
            ))}
          </div>
        </>
      )}
    </>
  );
}

/** How other computers reach this desktop. */
function useNetwork(): LocalNetwork | undefined {
  const [network, setNetwork] = useState<LocalNetwork>();
  // `void` lets the effect return undefined, since React would take a returned promise for a
  // cleanup function. Without `desktop` the whole chain is skipped, `then` included.
  useEffect(() => void desktop?.getLocalNetworkInfo().then(setNetwork), []);
  return network;
}
