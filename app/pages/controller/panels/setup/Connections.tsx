import { useEffect, useState } from 'react';
import {
  type Connection,
  connections,
  type Entered,
  loadConnections,
  type SourceType,
  testConnection,
} from '../../state/connections.ts';
import { ConnectionForm } from './ConnectionForm.tsx';
import { PublishMedia } from './PublishMedia.tsx';
import { KINDS } from './sourceKinds.ts';

type Open = 'list' | 'add' | Entered;

/** Media sources and switchers. */
export function Connections() {
  const [open, setOpen] = useState<Open>('list');
  useEffect(() => void loadConnections(), []);
  const back = () => setOpen('list');
  if (open === 'add') return <Add choose={setOpen} back={back} />;
  if (open !== 'list') return <ConnectionForm entered={open} change={setOpen} back={back} />;
  return <List open={setOpen} add={() => setOpen('add')} />;
}

function List({ open, add }: { open: (connection: Connection) => void; add: () => void }) {
  const { list, tests } = connections.use((state) => state);
  return (
    <>
      <div className="line">
        <h3>Sources and switchers</h3>
        <button type="button" className="button go end" onClick={add}>
          Add a source
        </button>
      </div>
      <ul className="kept">
        {list.map((connection) => {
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
              <button type="button" className="link" onClick={() => testConnection(connection)}>
                Test
              </button>
            </li>
          );
        })}
      </ul>
      {!list.length && <p>None yet. Add a switcher to cut its inputs from here, or a folder with clips.</p>}
      <PublishMedia />
    </>
  );
}

function Add({ choose, back }: { choose: (entered: Entered) => void; back: () => void }) {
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
