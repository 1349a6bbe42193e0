/*
 * Draws the inputs for colours, width and duration, and keeps no state of its own. What they show
 * comes from the form passed in; what is entered goes out as a patch through change, and shows
 * once the owner renders again with the merged form.
 */
import { SIMPLE_DURATION } from '../../../shared/designer/simpleGraphic.ts';
import type { Form } from './form.ts';

const COLOURS = { accentColor: 'Edge', backgroundColor: 'Box', textColor: 'Text' } as const;
const WIDTHS = { 'lower-third': 'from 520', card: 'from 360' } as const;
/**
 * Object.entries types its keys as plain strings. The cast brings back the exact ones, so that
 * they can index colours and serve as a layout.
 */
const names = <Key extends string>(choices: Record<Key, string>) => Object.entries(choices) as [Key, string][];

interface Props {
  form: Form;
  change: (patch: Partial<Form>) => void;
}

/**
 * An emptied duration field reads as NaN and is kept as 0, and 0 is shown as an empty field, which
 * lets the placeholder appear.
 */
export function Looks({ form: { colours, layout, seconds }, change }: Props) {
  return (
    <>
      <h2>Looks</h2>
      <div className="line">
        <span>Colours</span>
        <div>
          {names(COLOURS).map(([key, label]) => (
            <label key={key} className="ink">
              <input
                type="color"
                value={colours[key]}
                onChange={({ target }) => change({ colours: { ...colours, [key]: target.value } })}
              />
              {label}
            </label>
          ))}
        </div>
      </div>
      <div className="line">
        <span>Width</span>
        <div className="seg">
          {names(WIDTHS).map(([width, label]) => (
            <button type="button" key={width} aria-pressed={layout === width} onClick={() => change({ layout: width })}>
              {label}
            </button>
          ))}
        </div>
      </div>
      <label className="line">
        <span>Stays for</span>
        <div>
          <input
            className="input seconds"
            type="number"
            min={1}
            max={3600}
            placeholder={String(SIMPLE_DURATION)}
            value={seconds || ''}
            onChange={({ target }) => change({ seconds: target.valueAsNumber || 0 })}
          />
          <small>s, unless the rundown says otherwise</small>
        </div>
      </label>
    </>
  );
}
