/*
 * Edits a set of five colours with one picker for each role, a sample plate and buttons for
 * ready-made schemes. It keeps no state: a picker passes on a copy of the set with one role
 * replaced, a scheme button passes on the whole scheme, and the caller must hand the result back
 * as colours to make it visible.
 */
import { colourSchemes, type GraphicColours } from '../../../../shared/graphicColours.ts';

/**
 * The Record type demands a label for each role, so a new role in GraphicColours won't compile
 * until it has one here. The order of the keys is the order of the pickers.
 */
const LABELS: Record<keyof GraphicColours, string> = {
  ground: 'Plates',
  text: 'Text',
  muted: 'Second line',
  primary: 'Key',
  accent: 'Spark',
};
const ROLES = Object.keys(LABELS) as (keyof GraphicColours)[];

interface Props {
  colours: GraphicColours;
  set: (colours: GraphicColours) => void;
  /** The station's own colours, which the colour picker offers. */
  brand?: readonly string[];
}

/** The five colours of a station, with a plate that shows them together. */
export function FiveColours({ colours, set, brand = [] }: Props) {
  return (
    <div className="five">
      <div className="roles">
        {ROLES.map((role) => (
          <label key={role}>
            <input
              type="color"
              list="station"
              value={colours[role]}
              onChange={(event) => set({ ...colours, [role]: event.target.value })}
            />
            {LABELS[role]}
          </label>
        ))}
        <datalist id="station">
          {brand.map((colour) => (
            <option key={colour} value={colour} />
          ))}
        </datalist>
      </div>
      <div className="plate">
        <Plate {...colours} />
      </div>
      <div className="schemes">
        {Object.entries(colourSchemes).map(([name, scheme]) => (
          <button type="button" className="button" key={name} onClick={() => set(scheme)}>
            <i style={{ background: scheme.primary }} />
            <i style={{ background: scheme.ground }} />
            {name}
          </button>
        ))}
      </div>
    </div>
  );
}

/**
 * The accent lies inside the primary block, and both lines of text stand on the ground, so poor
 * contrast between the colours shows before they are used.
 */
const Plate = ({ ground, text, muted, primary, accent }: GraphicColours) => (
  <>
    <i style={{ background: primary }}>
      <i style={{ background: accent }} />
    </i>
    <span style={{ background: ground, color: text }}>
      <b>Name Surname</b>
      <small style={{ color: muted }}>What they do</small>
    </span>
  </>
);
