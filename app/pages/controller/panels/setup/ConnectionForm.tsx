import { type FormEvent, useState } from 'react';
import { desktop } from '../../../shared/desktop.ts';
import { Delete } from '../../parts/Delete.tsx';
import { forgetSource } from '../../state/catalog.ts';
import {
  connections,
  deleteConnection,
  type Entered,
  storeConnection,
  testConnection,
} from '../../state/connections.ts';
import { attempt } from '../../state/desk.ts';
import { loadSwitchers } from '../../state/switcher.ts';
import { OwnStream } from './OwnStream.tsx';
import { KINDS } from './sourceKinds.ts';

interface Props {
  entered: Entered;
  change: (entered: Entered) => void;
  back: () => void;
}

/** One source: where it is and how Torva signs in there. */
export function ConnectionForm({ entered, change, back }: Props) {
  const { id, sourceType } = entered;
  const [user, setUser] = useState('');
  const [password, setPassword] = useState('');
  const stored = connections.use((state) => state.list.find((connection) => connection.id === id));
  const tested = connections.use((state) => state.tests[id ?? 0]);
  const signsIn = sourceType === 'tricaster' || sourceType === 'media_server';

  const save = async (event: FormEvent) => {
    event.preventDefault();
    const auth = user && password ? `${user}:${password}` : password;
    if (stored && stored.url !== entered.url) await forgetSource(stored.id);
    const connection = await storeConnection({ ...entered, ...(auth && { auth }) });
    if (!connection) return;
    setPassword('');
    change(connection);
    await Promise.all([testConnection(connection), loadSwitchers()]);
  };
  const forget = async () => {
    await forgetSource(id!);
    await deleteConnection(id!);
    await loadSwitchers();
    back();
  };
  const pick = async () => {
    const chosen = await attempt('No folder was chosen', () => desktop!.selectMediaFolder());
    if (chosen?.path)
      change({ ...entered, url: chosen.path, name: entered.name || chosen.path.split(/[\\/]/).at(-1)! });
  };
  const field = (label: string, value: string, set: (text: string) => void, secret = false) => (
    <label>
      <span>{label}</span>
      <input
        className="input"
        type={secret ? 'password' : 'text'}
        autoComplete="off"
        // Both are stored as one, and the stored password is known to nobody: a user alone would get lost.
        required={secret && user !== ''}
        placeholder={secret && id ? 'Unchanged' : ''}
        value={value}
        onChange={(event) => set(event.target.value)}
      />
    </label>
  );
  return (
    <>
      <form className="source" onSubmit={save}>
        <div className="line">
          <button type="button" className="link" onClick={back}>
            ‹ Sources
          </button>
          <h3 dir="auto">{stored?.name ?? KINDS[sourceType].title}</h3>
          <small className={`end ${tested?.failed ? 'warn' : ''}`}>{tested?.says}</small>
          {stored && (
            <>
              <Delete remove={forget} />
              <button type="button" className="button" onClick={() => testConnection(stored)}>
                Test
              </button>
            </>
          )}
          <button type="submit" className="button go" disabled={!entered.name.trim() || !entered.url.trim()}>
            {stored ? 'Save' : 'Add'}
          </button>
        </div>
        {tested?.hint && <p className="warn">{tested.hint}</p>}
        <div className="describe">
          {field('Name', entered.name, (name) => change({ ...entered, name }))}
          {field(sourceType === 'local_folder' ? 'Folder' : 'Address', entered.url, (url) =>
            change({ ...entered, url }),
          )}
          {sourceType === 'tricaster' && field('User', user, setUser)}
          {signsIn && field(sourceType === 'tricaster' ? 'Password' : 'Access token', password, setPassword, true)}
        </div>
        {sourceType === 'local_folder' && desktop && (
          <button type="button" className="button" onClick={pick}>
            Choose a folder…
          </button>
        )}
        {sourceType === 'tricaster' && (
          <button
            type="button"
            className="button"
            aria-pressed={entered.showOnSwitcher}
            onClick={() => change({ ...entered, showOnSwitcher: !entered.showOnSwitcher })}
          >
            Show in the Switcher tab
          </button>
        )}
      </form>
      {stored?.sourceType === 'tricaster' && <OwnStream connection={stored} />}
    </>
  );
}
