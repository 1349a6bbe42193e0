import { useEffect, useState } from 'react';
import { flushSync } from 'react-dom';
import { copyText } from '../../../../pages/shared/desktop.ts';
import { openSocket } from '../../../../pages/shared/socket.ts';
import { Button } from '../kit/Button.tsx';
import { findActiveTeam, type Team } from '../views/team.ts';
import './renders.css';

/** Nobody types a letter and the next one any faster. */
const GLANCE_MS = 50;

export function Renders({ clearChannels }: { clearChannels(): void }) {
  const { team, turn } = useActiveTeam();
  const isTaken = useIsKeyboardTaken();
  return (
    <>
      <header>
        <h2>Renders</h2>
        <Button variant="link" size="xs" onClick={clearChannels}>
          Clear All
        </Button>
      </header>
      {isTaken ? (
        <p>A graphic took the keyboard. Reload the page to see the outputs again.</p>
      ) : (
        <>
          <Render key={`${turn} 1`} output={1} team={team} />
          <Render key={`${turn} 2`} output={2} team={team} />
        </>
      )}
    </>
  );
}

/** The turn changes with the team. Who is removed from one hears that its outputs are cleared. */
function useActiveTeam(): { team?: Team; turn: number } {
  const [active, setActive] = useState<{ team?: Team; turn: number }>({ turn: 0 });
  useEffect(() => {
    const look = async () => {
      const team = await findActiveTeam();
      const isOther = (before?: Team) => before !== undefined && before.id !== team?.id;
      setActive(({ team: before, turn }) => ({ ...(team && { team }), turn: isOther(before) ? turn + 1 : turn }));
    };
    const channel = openSocket().on('connect', look).on('clear:all', look);
    return () => void channel.disconnect();
  }, []);
  return active;
}

/**
 * Uploaded graphics are strangers' programs, and one could take the keyboard to read what is typed here. Neither keys nor
 * clicks lead into the pictures, so whoever has the keyboard there took it: all of them go, and it is given back.
 */
function useIsKeyboardTaken(): boolean {
  const [isTaken, setTaken] = useState(false);
  useEffect(() => {
    if (isTaken) return;
    let typedInto: Element | null = null;
    const look = () => {
      const { activeElement } = document;
      if (!(activeElement instanceof HTMLIFrameElement)) {
        typedInto = activeElement;
        return;
      }
      flushSync(() => setTaken(true));
      (typedInto as HTMLElement | null)?.focus();
    };
    const glances = setInterval(look, GLANCE_MS);
    return () => clearInterval(glances);
  }, [isTaken]);
  return isTaken;
}

/** What the active team has on air, in a page that is silent and tells nobody of itself. */
function Render({ output, team }: { output: 1 | 2; team?: Team }) {
  const name = `Render ${output}`;
  const path = `/${output}/`;
  /** With the token: others have no session, and would see nothing. */
  const copyAddress = () => copyText(location.origin + path + team?.broadcast_token).catch(() => {});
  return (
    <div className="render">
      <iframe title={name} src={`${path}?preview=1`} sandbox="allow-scripts allow-same-origin" tabIndex={-1} />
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
