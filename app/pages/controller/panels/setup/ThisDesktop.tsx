/*
 * Shows the account, a way to the diagnostics and the state of updates. Whether anything is on air
 * is found once at the top and passed down, where it blocks installing. The update state comes
 * from the desktop program alone: the buttons only ask for something, and the display follows what
 * is reported back.
 */
import { useEffect, useState } from 'react';
import type { DesktopUpdateState } from '../../../../shared/updates.ts';
import { desktop } from '../../../shared/desktop.ts';
import { useAnythingOnAir } from '../../state/devices/outputs.ts';
import { openDiagnostics } from '../../state/diagnostics.ts';
import { Account } from './Account.tsx';

/**
 * The assertion checks nothing: in a browser this is undefined. Loading the module still works
 * there, as `shell` is used only in effects and handlers, and the setup list adds this page only
 * where `desktop` exists.
 */
const shell = desktop!;

/** The program itself: who it runs for, what it has to tell, and how new it is. */
export function ThisDesktop() {
  const onAir = useAnythingOnAir();
  return (
    <>
      <Account onAir={onAir} />
      <h3>Diagnostics</h3>
      <div className="line">
        <button type="button" className="button" onClick={openDiagnostics}>
          Open in a window
        </button>
      </div>
      <h3>Version</h3>
      <Updates onAir={onAir} />
    </>
  );
}

function Updates({ onAir }: { onAir: boolean }) {
  const [state, setState] = useState<DesktopUpdateState | null>(null);
  // The first call gets the present state, the subscription each later one; its return value ends
  // it on unmount.
  useEffect(() => {
    void shell.getUpdateState().then(setState);
    return shell.onUpdateState(setState);
  }, []);
  if (!state) return null;
  const { status, currentVersion, latestVersion, notes } = state;
  // Blocks only the search for a newer version. The install button shows in the state `available`
  // alone and is blocked by `onAir`, as installing starts the program again.
  const busy = ['checking', 'downloading', 'installing', 'restarting'].includes(status);
  return (
    <>
      <div className="line">
        <span>{currentVersion}</span>
        {status === 'available' ? (
          <button type="button" className="button go" disabled={onAir} onClick={() => shell.installUpdate()}>
            Install {latestVersion} and start again
          </button>
        ) : (
          <button type="button" className="button" disabled={busy} onClick={() => shell.checkForUpdates()}>
            Look for a newer one
          </button>
        )}
        <small className={status === 'error' ? 'warn' : ''}>{sayingOf(state)}</small>
      </div>
      {status === 'available' && notes && <p>{notes}</p>}
    </>
  );
}

/**
 * A state without a sentence of its own, such as `available`, gives an empty string, since the
 * buttons and notes already tell it.
 */
function sayingOf({ status, progress, error }: DesktopUpdateState): string {
  if (status === 'error') return `▲ ${error}`;
  if (status === 'unsupported') return error ?? '';
  if (status === 'up-to-date') return 'This is the newest version.';
  if (status === 'downloading') return `Downloading: ${progress} %`;
  return { checking: 'Looking…', installing: 'Installing…', restarting: 'Starting again…' }[status as string] ?? '';
}
