/*
 * Tells whether switcher rows cut for real, and lets the desktop app change it. Both modes are
 * offered there; elsewhere just the current one is shown, as a disabled button.
 */
import { AIR_KEYS } from '../model/keys.ts';
import '../look/mode.css';
import { desktop } from '../../shared/desktop.ts';
import { cutIn } from '../model/cut.ts';
import { typeOf } from '../model/rundown.ts';
import { setLive } from '../state/air/desktopRows.ts';
import { desk } from '../state/desk.ts';

const MODES = [
  { live: false, label: 'Rehearsal' },
  { live: true, label: 'Live' },
];

/** Whether rows cut switchers, over the keys that play them. It is there as long as a row could. */
export function ModeLine() {
  const isLive = desk.use((state) => state.desktop?.isLive);
  // Each switcher is named once, however many rows cut it. Joined to one text, the same names
  // compare as equal, which a new array would not.
  const names = desk.use(({ rows }) =>
    [...new Set(rows.flatMap((row) => (typeOf(row) === 'cut' ? cutIn(row).switcher.name : [])))].join(', '),
  );
  // Undefined means that the mode isn't known, while false is rehearsal and must be shown. An
  // empty text means no switcher to name.
  if (isLive === undefined || !names) return null;
  const more = isLive ? names : `${AIR_KEYS.cut} cuts all the same`;
  return (
    <div className={`mode ${isLive ? 'live' : 'rehearsal'}`}>
      <span className="seg">
        {MODES.filter(({ live }) => desktop || live === isLive).map(({ live, label }) => (
          <button
            type="button"
            key={label}
            aria-pressed={live === isLive}
            disabled={!desktop}
            onClick={() => setLive(live)}
          >
            {label}
          </button>
        ))}
      </span>
      <b>{isLive ? 'Switcher rows cut for real' : 'Switcher rows send nothing'}</b>
      <span>{desktop ? more : 'Only the desktop changes it'}</span>
    </div>
  );
}
