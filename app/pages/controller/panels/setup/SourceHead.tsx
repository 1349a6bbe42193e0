/*
 * Draws the top line of a source's form: the way back, the name, the last test result and the
 * keys. The Save or Add button is a submit button without a handler, so this has to be placed
 * inside a form that does the storing. Test and Delete appear only for a source that is already
 * stored.
 */
import { type Connection, connections, testConnection } from '../../../shared/media/connections.ts';
import { Delete } from '../../parts/Delete.tsx';

interface Props {
  stored: Connection | undefined;
  title: string;
  isComplete: boolean;
  /** Missing while it must stay. */
  remove: (() => void) | undefined;
  back: () => void;
}

/** The keys of a source, and what its last test has found. */
export function SourceHead({ stored, title, isComplete, remove, back }: Props) {
  // A source not stored yet has no id and looks under 0; the optional chaining below copes with
  // finding no result.
  const tested = connections.use((state) => state.tests[stored?.id ?? 0]);
  return (
    <>
      <div className="line">
        <button type="button" className="link" onClick={back}>
          ‹ Sources
        </button>
        <h3 dir="auto">{stored?.name ?? title}</h3>
        <small className={`end ${tested?.failed ? 'warn' : ''}`}>{tested?.says}</small>
        {stored && (
          <>
            {remove && <Delete remove={remove} />}
            <button type="button" className="button" onClick={() => testConnection(stored)}>
              Test
            </button>
          </>
        )}
        <button type="submit" className="button go" disabled={!isComplete}>
          {stored ? 'Save' : 'Add'}
        </button>
      </div>
      {tested?.hint && <p className="warn">{tested.hint}</p>}
      {tested?.certificate && <p className="warn">▲ {tested.certificate} Review it below.</p>}
    </>
  );
}
