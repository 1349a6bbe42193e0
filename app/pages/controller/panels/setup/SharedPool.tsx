/*
 * Shares the media pool of this computer and shows what others need to join: the address and the
 * key. Both components read the `pool` store and change it through the functions of its module, so
 * they hold no copy of their own. The folder can be set whether or not the pool is shared; address
 * and key appear only while it is.
 */
import { useEffect } from 'react';
import { desktop } from '../../../shared/desktop.ts';
import { drawNewKey, movePool, pool, readPool, scanPool, sharePool } from '../../../shared/media/pool.ts';
import { attempt } from '../../../shared/notices.ts';
import { Delete } from '../../parts/Delete.tsx';
import { TextField } from '../../parts/TextField.tsx';
import { copyOut } from '../../state/copyOut.ts';

/** A folder of this computer that other desktops list, play from and fill. */
export function SharedPool() {
  const { status } = pool.use((state) => state);
  useEffect(() => void attempt('The pool could not be read', readPool), []);
  // Everything below reads fields of the status, so this return comes before they are taken apart,
  // but after the hooks.
  if (!status) return <p>Only the desktop that has the pool can share it.</p>;
  // Only the start of the key is shown, in groups of four: `abcdefghijklmnopqrst` becomes `abcd
  // efgh ijkl mnop …`, while the copy button hands out the whole key. The first of `lanAddresses`
  // is left out of the "also" list, so of three addresses the second and third are named there.
  const { enabled, baseUrl, token, lanAddresses } = status;
  return (
    <>
      <button type="button" role="switch" aria-checked={enabled} className="switch" onClick={() => sharePool(!enabled)}>
        <i />
        <span>This computer is the main server: others play from its pool</span>
      </button>
      <Folder path={status.poolPath} isThere={status.poolExists} isShared={enabled} />
      {enabled && (
        <>
          <div className="line">
            <span className="label">Address</span>
            <span className="key-text">{baseUrl}</span>
            {lanAddresses.length > 1 && <small>also {lanAddresses.slice(1).join(', ')}</small>}
            <button type="button" className="button" aria-label="Copy the address" onClick={() => copyOut(baseUrl)}>
              Copy
            </button>
          </div>
          <div className="line">
            <span className="label">Key</span>
            <span className="key-text">{token.slice(0, 16).replace(/.{4}/g, '$& ')}…</span>
            <Delete question="Shut out the others" remove={drawNewKey}>
              New key
            </Delete>
            <button type="button" className="button" aria-label="Copy the key" onClick={() => copyOut(token)}>
              Copy
            </button>
          </div>
          <p>
            {lanAddresses.length
              ? 'On each other computer: Connections, Add a source, Media Server. A new key shuts out everybody who has the old one.'
              : 'This computer is in no network: others can’t reach it yet.'}
          </p>
        </>
      )}
    </>
  );
}

/**
 * A missing folder is only warned about while the pool is shared; without the folder there is no
 * scan key either.
 */
function Folder({ path, isThere, isShared }: { path: string; isThere: boolean; isShared: boolean }) {
  const { scan } = pool.use((state) => state);
  // When no path comes back, the pool stays where it is. The assertion on `desktop` holds because
  // the button that calls this is drawn only where `desktop` exists.
  const choose = async () => {
    const chosen = await attempt('No folder was chosen', () => desktop!.selectMediaFolder());
    if (chosen?.path) await movePool(chosen.path);
  };
  // Before any scan this is empty. One file gives "1 file", 12500 give "12,500 files"; the fixed
  // locale keeps the comma on every computer, and the no-break space keeps number and word on one
  // line.
  const files = scan ? `${scan.scanned.toLocaleString('en-GB')}\u00a0${scan.scanned === 1 ? 'file' : 'files'}` : '';
  return (
    <>
      <div className="line">
        <span className="label">Folder</span>
        <TextField label="Folder of the pool" value={path} save={movePool} />
        <small>{files}</small>
        {isThere && (
          <button type="button" className="link" disabled={scan?.running} onClick={scanPool}>
            {scan?.running ? 'Looking…' : 'Scan again'}
          </button>
        )}
        {desktop && (
          <button type="button" className="button" onClick={choose}>
            Choose…
          </button>
        )}
      </div>
      {isShared && !isThere && (
        <small className="warn">▲ This folder is gone. Choose the one that has the files.</small>
      )}
      {scan?.error && <small className="warn">▲ {scan.error}</small>}
    </>
  );
}
