/*
 * Lets the operator pick a switcher and one of its inputs or layouts, then send that choice to
 * preview or add it to the rundown as a cut. The switcher store is the shared ground: Inputs and
 * Layouts write the choice there through choose, and the buttons of the bottom line act on it.
 * Nothing can be chosen until the switcher's capabilities are there; before that, the panel shows
 * either why it is away or that it is being asked.
 */
import { AIR_KEYS } from '../model/keys.ts';
import { openConnections } from '../state/desk.ts';
import './switcher.css';
import { useState } from 'react';
import type { SwitcherCapabilities } from '../../../shared/switchers.ts';
import { connections, isSwitcher } from '../../shared/media/connections.ts';
import { Segments } from '../parts/FieldLine.tsx';
import { choose, chosenCut, openSwitcher, switcher, toPreview, useBuilding } from '../state/devices/switcher.ts';
import { addCut } from '../state/rundown/rundown.ts';
import { Layouts } from './SwitcherLayouts.tsx';

/**
 * The store may have no cut to give for the present choice; then no row is added.
 */
const addChosen = () => {
  const cut = chosenCut('program');
  if (cut) void addCut(cut);
};

/** Choosing sends nothing: "To preview" does, and the key of the bottom row cuts. */
export function SwitcherPanel() {
  const { current, capabilities, away, isRefused, choice, says } = switcher.use((state) => state);
  const building = useBuilding();
  const list = connections.use((state) => state.list);
  const [shown, setShown] = useState<'inputs' | 'layouts'>('inputs');

  const switchers = list.filter(isSwitcher);
  // Stands below the hooks, because React needs them called in the same order whether or not there
  // is a switcher.
  if (!switchers.length) {
    return (
      <div className="empty">
        <p>No switcher yet.</p>
        <button type="button" className="button" onClick={openConnections}>
          Add one under Set up, Connections
        </button>
      </div>
    );
  }
  // The select hands back strings, so the id is turned into a number before openSwitcher gets it.
  // While a layout is being built, "To preview" is blocked for another layout but stays open for
  // an input, which needs no building. "Add as row" needs only a choice. A message in says takes
  // the place of the building note and of the hint about the cut key.
  return (
    <div className="switcher">
      <div className="line">
        <select
          className="input"
          aria-label="Switcher"
          value={current ?? ''}
          onChange={({ target }) => openSwitcher(Number(target.value))}
        >
          {switchers.map(({ id, name }) => (
            <option key={id} value={id}>
              {name}
            </option>
          ))}
        </select>
        <Segments
          value={shown}
          choices={[
            { value: 'inputs', label: 'Inputs' },
            { value: 'layouts', label: 'Layouts' },
          ]}
          set={(value) => setShown(value as typeof shown)}
        />
      </div>
      {!capabilities && (
        <div className="empty">
          {away ? (
            <>
              <b className="warn">
                ▲ {switchers.find(({ id }) => id === current)?.name}{' '}
                {isRefused ? 'refuses user and password' : 'doesn’t answer'}
              </b>
              <p>{away}</p>
              <p>Torva goes on asking.</p>
            </>
          ) : (
            <p>Asking the switcher…</p>
          )}
        </div>
      )}
      {capabilities &&
        (shown === 'inputs' ? <Inputs capabilities={capabilities} /> : <Layouts capabilities={capabilities} />)}
      {capabilities && (
        <div className="line">
          <button
            type="button"
            className="button"
            disabled={!choice || (choice.kind !== 'input' && building !== null)}
            onClick={toPreview}
          >
            To preview
          </button>
          <button type="button" className="button" disabled={!choice} onClick={addChosen}>
            Add as row
          </button>
          <small className={says?.problem ? 'warn' : ''}>
            {says?.text ?? (building ? `${building} is being built…` : choice && `${AIR_KEYS.cut} puts it on program.`)}
          </small>
        </div>
      )}
    </div>
  );
}

function Inputs({ capabilities }: { capabilities: SwitcherCapabilities }) {
  const choice = switcher.use((state) => state.choice);
  // Program and preview inputs are read for this one type only; with others this is null and no
  // input is marked.
  const told = capabilities.type === 'blackmagic_atem' ? capabilities : null;
  return (
    <div className="inputs">
      {capabilities.inputs.map(({ id, numericId, label }) => {
        // Program is asked first, so an input that is on both program and preview is marked as on
        // air.
        const place = id === told?.programInput ? 'air' : id === told?.previewInput ? 'soon' : '';
        return (
          <button
            type="button"
            key={id}
            className={place}
            aria-pressed={choice?.kind === 'input' && choice.id === id}
            onClick={() => choose({ kind: 'input', id })}
          >
            <b>{numericId}</b>
            {place && <small>{place === 'air' ? 'ON AIR' : 'Preview'}</small>}
            <span dir="auto">{label}</span>
          </button>
        );
      })}
    </div>
  );
}
