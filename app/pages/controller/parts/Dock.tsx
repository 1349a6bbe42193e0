/*
 * Keeps the panels of dockPanels mounted together and hides all but the open one, so what a panel
 * holds in its state outlasts a change of tab.
 */
import { useState } from 'react';
import { dockPanels } from '../panels/index.ts';

/** Everything an operator reaches for during a show, one tab each. */
export function Dock({ inert }: { inert: boolean }) {
  // The list must have at least one panel, as the first is read unchecked.
  const [open, setOpen] = useState(dockPanels[0]!.id);
  return (
    <section className="dock" inert={inert}>
      <div className="tabs" role="tablist">
        {dockPanels.map(({ id, title, refresh }) => (
          <button
            type="button"
            role="tab"
            key={id}
            aria-selected={id === open}
            onClick={() => {
              // Pressing the tab that is already open refreshes its panel too.
              setOpen(id);
              refresh?.();
            }}
          >
            {title}
          </button>
        ))}
      </div>
      {dockPanels.map(({ id, Panel }) => (
        <div key={id} role="tabpanel" className="panel" hidden={id !== open}>
          <Panel />
        </div>
      ))}
    </section>
  );
}
