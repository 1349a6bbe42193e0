import { useEffect, useState } from 'react';
import { copyText } from '../../../../pages/shared/desktop.ts';
import { Button } from '../kit/Button.tsx';
import { findActiveTeam, type Team } from '../views/team.ts';
import './renders.css';

export function Renders({ clearChannels }: { clearChannels(): void }) {
  const [team, setTeam] = useState<Team>();
  useEffect(() => void findActiveTeam().then(setTeam), []);
  return (
    <>
      <header>
        <h2>Renders</h2>
        <Button variant="link" size="xs" onClick={clearChannels}>
          Clear All
        </Button>
      </header>
      <Render output={1} team={team} />
      <Render output={2} team={team} />
    </>
  );
}

/** What the active team has on air, in a page that is silent and tells nobody of itself. */
function Render({ output, team }: { output: 1 | 2; team?: Team }) {
  const name = `Render ${output}`;
  const path = `/${output}/`;
  /** With the token: others have no session, and would see nothing. */
  const copyAddress = () => copyText(location.origin + path + team?.broadcast_token).catch(() => {});
  return (
    <div className="render">
      <iframe title={name} src={`${path}?preview=1`} tabIndex={-1} />
      <div className="over">
        <p>{name}</p>
        <div>
          <Button variant="secondary" size="xs" onClick={() => open(`${path}#watch`)}>
            Open
          </Button>
          <Button variant="secondary" size="xs" disabled={!team} onClick={copyAddress}>
            Copy URL
          </Button>
        </div>
      </div>
    </div>
  );
}
