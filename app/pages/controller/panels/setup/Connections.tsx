/*
 * Shows the media setup in three parts and, for the sources, moves between a list, a choice of
 * kinds and a form. One state value steers that: it is 'list', 'add' or the very source to edit,
 * so handing an object to its setter is what opens the form. The list hands over a stored
 * connection, the choice of kinds a blank entry, and both ways back set 'list' again. Connections
 * and their test results come from a shared store, which is asked to load once on mount.
 */
import { useEffect, useState } from 'react';
import type { SourceType } from '../../../../shared/media.ts';
import {
  type Connection,
  connections,
  type Entered,
  loadConnections,
  testConnection,
} from '../../../shared/media/connections.ts';
import { ConnectionForm, type Open } from './ConnectionForm.tsx';
import { LocalCopies } from './LocalCopies.tsx';
import { routeName } from './RouteLock.tsx';
import { SharedPool } from './SharedPool.tsx';
import { KINDS } from './sourceKinds.ts';

/**
 * The keys are the values that the part state can take, and their order here is the order of the
 * buttons.
 */
const PARTS = { sources: 'Sources', pool: 'Shared pool', copies: 'Local copies' };

/** Media sources and switchers, what this computer shares of its own, and what it keeps of theirs. */
export function Connections() {
  const [open, setOpen] = useState<Open>('list');
  // Kept apart from the open view, so it still says 'sources' when the operator comes back from
  // the form.
  const [part, setPart] = useState<keyof typeof PARTS>('sources');
  // The void matters: React takes what an effect returns for its cleanup, and a promise is none.
  useEffect(() => void loadConnections(), []);
  const back = () => setOpen('list');
  // These early returns stand below the hooks, which must run in the same order on every render.
  if (open === 'add') return <Add choose={setOpen} back={back} />;
  if (open !== 'list') return <ConnectionForm entered={open} change={setOpen} back={back} />;
  return (
    <>
      <div className="line">
        <span className="seg">
          {Object.entries(PARTS).map(([key, title]) => (
            <button
              type="button"
              key={key}
              aria-pressed={key === part}
              onClick={() => setPart(key as keyof typeof PARTS)}
            >
              {title}
            </button>
          ))}
        </span>
        {part === 'sources' && (
          <button type="button" className="button go end" onClick={() => setOpen('add')}>
            Add a source
          </button>
        )}
      </div>
      {part === 'sources' && <List open={setOpen} />}
      {part === 'pool' && <SharedPool />}
      {part === 'copies' && <LocalCopies />}
    </>
  );
}

function List({ open }: { open: (connection: Connection) => void }) {
  const { list, tests } = connections.use((state) => state);
  return (
    <>
      <ul className="kept">
        {list.map((connection) => {
          // Undefined for a connection without a result; the row then shows its kind and address.
          // A failed test puts its message in place of both, with the hint as tooltip, while a
          // passed one keeps them and adds its message beside the button.
          const tested = tests[connection.id];
          return (
            <li key={connection.id}>
              <button type="button" onClick={() => open(connection)}>
                <b dir="auto">{connection.name}</b>
                <small className={tested?.failed ? 'warn' : ''} title={tested?.hint}>
                  {tested?.failed ? `▲ ${tested.says}` : `${KINDS[connection.sourceType].title}, ${connection.url}`}
                </small>
              </button>
              {tested && !tested.failed && <small>{tested.says}</small>}
              {connection.recordRoute?.locked && <small>{routeName(connection.recordRoute)} locked</small>}
              <button type="button" className="link" onClick={() => testConnection(connection)}>
                Test
              </button>
            </li>
          );
        })}
      </ul>
      {!list.length && <p>None yet. Add a switcher to cut its inputs from here, or a folder with clips.</p>}
    </>
  );
}

function Add({ choose, back }: { choose: (entered: Entered) => void; back: () => void }) {
  // Start values for whichever kind is chosen; only sourceType is added. There is no id among
  // them, unlike in a connection picked from the list.
  const blank = { name: '', url: '', targetDdr: 'ddr1', showOnSwitcher: true };
  return (
    <>
      <div className="line">
        <button type="button" className="link" onClick={back}>
          ‹ Sources
        </button>
        <h3>What do you want to add?</h3>
      </div>
      <ul className="kept">
        {Object.entries(KINDS).map(([type, { title, what }]) => (
          <li key={type}>
            <button type="button" onClick={() => choose({ ...blank, sourceType: type as SourceType })}>
              <b>{title}</b>
              <small>{what}</small>
            </button>
          </li>
        ))}
      </ul>
    </>
  );
}
