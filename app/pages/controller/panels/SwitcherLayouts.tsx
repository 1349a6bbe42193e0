/*
 * Shows the layouts a switcher can take as thumbnails and, below them, the settings of the chosen
 * one. compositionsOf turns the capabilities into one list for both kinds of layout; a click
 * stores the composition's choice in the switcher store, and the chosen entry is found again by
 * that id. Sources then writes the source for each slot, and the output to build on, into the same
 * store.
 */
import { useLayoutEffect, useRef } from 'react';
import type { SwitcherCapabilities } from '../../../shared/switchers.ts';
import { layouts } from '../../../shared/visualLayouts.ts';
import { type Composition, compositionsOf, outputsFor, sourcesFor } from '../model/cut.ts';
import { choose, switcher } from '../state/devices/switcher.ts';

/** Two boxes over a background: Torva's own layouts, and the ones saved on the switcher. */
export function Layouts({ capabilities }: { capabilities: SwitcherCapabilities }) {
  const choice = switcher.use((state) => state.choice);
  // Only the chosen button gets this ref, so it is null while no layout is chosen and the
  // scrolling below is skipped.
  const at = useRef<HTMLButtonElement>(null);
  // there is less room for them as soon as one is chosen
  useLayoutEffect(() => void at.current?.scrollIntoView({ block: 'nearest' }), [choice?.id]);
  // A switcher that can't do layouts gives its own reason, which is shown in place of the list.
  if (capabilities.type === 'blackmagic_atem' && !capabilities.layoutSupport.supported) {
    return <p className="empty">{capabilities.layoutSupport.reason}</p>;
  }
  const all = compositionsOf(capabilities);
  // When the choice has an id that no layout here has, this is undefined: no thumbnail is marked
  // and the settings stay away.
  const chosen = all.find((each) => each.choice.id === choice?.id);
  return (
    <div className="compositions">
      <div className="thumbs">
        {all.map((composition) => (
          <button
            type="button"
            key={composition.choice.id}
            ref={composition === chosen ? at : null}
            className={composition === chosen ? 'at' : ''}
            onClick={() => choose(composition.choice)}
          >
            <Picture composition={composition} />
            <small>{composition.name}</small>
          </button>
        ))}
      </div>
      {chosen && <Sources composition={chosen} capabilities={capabilities} />}
    </div>
  );
}

/**
 * A composition with a state brings its own thumbnail; the others are drawn from the boxes of the
 * shared layout with the same id, numbered from 1.
 */
function Picture({ composition: { choice, state } }: { composition: Composition }) {
  if (state) return <span className="thumb">{<img src={state.thumbnailUrl} alt="" loading="lazy" />}</span>;
  const boxes = layouts.find(({ id }) => id === choice.id)?.boxes ?? [];
  // Boxes are measured in parts of the whole picture: an x of 0.25 becomes 25%, so the drawing
  // fits a thumbnail of any size.
  const share = (part: number) => `${100 * part}%`;
  return (
    <span className="thumb boxes">
      {boxes.map(({ x, y, width, height }, at) => (
        <i key={`${x} ${y}`} style={{ left: share(x), top: share(y), width: share(width), height: share(height) }}>
          {at + 1}
        </i>
      ))}
    </span>
  );
}

interface SourcesProps {
  composition: Composition;
  capabilities: SwitcherCapabilities;
}

function Sources({ composition, capabilities }: SourcesProps) {
  const { sources, output } = switcher.use((state) => state);
  // With no outputs to choose from, "Built on" isn't shown.
  const outputs = outputsFor(capabilities, composition);
  return (
    <div className="chosen">
      {composition.slots.map(({ key, label }) => (
        <Choice
          key={key}
          label={label}
          value={sources[key]?.id ?? ''}
          offered={sourcesFor(capabilities, key)}
          set={(id) => {
            // The select gives only an id, so the label is looked up in the same offer and kept
            // beside it; an id not found there gets an empty label.
            const { label = '' } = sourcesFor(capabilities, key).find((source) => source.id === id) ?? {};
            // The other slots are copied along, because sources is replaced as a whole.
            switcher.set({ sources: { ...sources, [key]: { id, label } } });
          }}
        />
      ))}
      {outputs.length > 0 && (
        <Choice label="Built on" value={output} offered={outputs} set={(id) => switcher.set({ output: id })} />
      )}
    </div>
  );
}

interface ChoiceProps {
  label: string;
  value: string;
  offered: { id: string; label: string }[];
  set: (id: string) => void;
}

const Choice = ({ label, value, offered, set }: ChoiceProps) => (
  <label>
    <span>{label}</span>
    <select className="input" value={value} onChange={({ target }) => set(target.value)}>
      {offered.map((each) => (
        <option key={each.id} value={each.id}>
          {each.label}
        </option>
      ))}
    </select>
  </label>
);
