/*
 * Lists the catalogue's templates as buttons. A click adds a row through `addRow` and marks that
 * button as current; the mark stays on the last one clicked, whatever becomes of its row.
 */
import { useState } from 'react';
import { TEMPLATE_CATALOG } from './catalog.ts';
import './templates.css';

export function Templates({ addRow }: { addRow(template: string): void }) {
  const [lastId, setLastId] = useState<string>();
  const add = (id: string) => {
    setLastId(id);
    addRow(id);
  };
  return (
    <>
      <h2>Templates</h2>
      <ul className="catalog">
        {TEMPLATE_CATALOG.map(({ id, label, area }) => (
          <li key={id}>
            <button type="button" aria-current={id === lastId} onClick={() => add(id)}>
              <i className={`area ${area}`} />
              {label}
            </button>
          </li>
        ))}
      </ul>
    </>
  );
}
