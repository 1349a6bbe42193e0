/*
 * Edits the address and the layer of a web page row, and in the desktop offers to open the page in
 * a window. Both fields write through the patch function of the parent and keep no state of their
 * own; a change against the air marks the field and adds the value on air with a way back to it.
 * The window button depends on the whole desk, since a web page of another row on air blocks it.
 */
import { useId } from 'react';
import { isWebPage, type OnAir } from '../../../shared/air.ts';
import { desktop } from '../../shared/desktop.ts';
import type { Change } from '../model/command.ts';
import { isOver, LAYERS } from '../model/page.ts';
import { keyOf, type Row } from '../model/rundown.ts';
import { namedIn } from '../model/scene.ts';
import { showPage } from '../state/air/desktopRows.ts';
import { desk } from '../state/desk.ts';
import { isDraft } from '../state/rundown/drafts.ts';
import { Segments } from './FieldLine.tsx';

interface Props {
  row: Row;
  onAir: OnAir | undefined;
  changeOf: (name: string) => Change | undefined;
  set: (patch: Record<string, unknown>) => void;
}

/** Which web page a row shows, and where in the picture it lies. */
export function PageFields({ row, onAir, changeOf, set }: Props) {
  const id = useId();
  // A failure stands under the address only while the address has no change to show, as both use
  // that place. The text continues a sentence that begins with "It". If it holds a colon, the
  // pointer to the window is left off.
  const failure = desk.use((state) => state.desktop?.outcomes[keyOf(row)]?.says);
  const [address, layer] = [changeOf('url'), changeOf('priority')];
  return (
    <>
      <div className={`f ${address ? 'diff' : ''}`}>
        <label htmlFor={id}>Address</label>
        <input
          id={id}
          className="input"
          type="text"
          inputMode="url"
          autoComplete="off"
          spellCheck={false}
          placeholder="https://"
          value={String(row.url ?? '')}
          onChange={({ target }) => set({ url: target.value })}
        />
        {address && <Was says={endOf(address.was)} undo={() => set({ url: onAir?.command.url })} />}
        {!address && failure && (
          <span className="was">
            <span className="warn">
              ▲ It {failure}
              {desktop && !failure.includes(':') && '. Its window says why.'}
            </span>
          </span>
        )}
      </div>
      <div className={`f ${layer ? 'diff' : ''}`}>
        <span className="label">Layer</span>
        <Segments value={LAYERS[isOver(row) ? 1 : 0]!.value} choices={LAYERS} set={(priority) => set({ priority })} />
        {layer && <Was says={layer.was} undo={() => set({ priority: onAir?.command.priority })} />}
      </div>
      {desktop && <Look row={row} onAir={onAir} />}
    </>
  );
}

/**
 * Undo stays out of the Tab order, so that Tab goes from field to field. It puts back the value of
 * the command on air, not the one typed before.
 */
const Was = ({ says, undo }: { says: string; undo: () => void }) => (
  <span className="was">
    <span>On air: {says}</span>
    <button type="button" tabIndex={-1} onClick={undo}>
      Undo
    </button>
  </span>
);

/**
 * An address of 16 characters stays whole; one of 17 loses its first and gets an ellipsis in its
 * place.
 */
const END_LENGTH = 16;
/** Addresses of one site differ at their end. */
const endOf = (address: string) => (address.length > END_LENGTH ? `…${address.slice(-END_LENGTH)}` : address);

/** Scrolled and signed in, a page goes on air as it stands in its window. */
function Look({ row, onAir }: Pick<Props, 'row' | 'onAir'>) {
  // Gives the name of the first web page on air that belongs to another row, or an empty string if
  // there is none. This one string both disables the button and words the hint. The row's own page
  // is passed over, so it can still be opened while it is on air.
  const other = desk.use((state) => {
    const live = [...state.air].find(([key, item]) => isWebPage(item) && key !== keyOf(row));
    return live ? namedIn(state, live[0]) : '';
  });
  const hint = onAir ? 'Viewers see what you do there' : 'It goes on air as you leave it there';
  return (
    <div className="f inline">
      <span className="label">Page</span>
      <span>
        <button type="button" className="button" disabled={other !== '' || isDraft(row)} onClick={() => showPage(row)}>
          Show it in a window
        </button>
      </span>
      <span className="was">
        <span>{other ? `${other} is on air: one page at a time` : hint}</span>
      </span>
    </div>
  );
}
