/*
 * Draws the top of the page: the name of the rundown with its tools, the switch for the team, the
 * button for the setup and the clock. The menu and the setup button share one field of the desk
 * state, and the tools are enabled by what is selected there. The tools act at a click, while the
 * team switch has to be held when it is worked by pointer.
 */
import { Copy, Globe, Group, StickyNote, Trash2 } from 'lucide-react';
import type { CSSProperties } from 'react';
import { titleOf } from '../../../shared/rundown.ts';
import { Clock } from '../../shared/parts/Clock.tsx';
import { timeOfDay } from '../../shared/time.ts';
import { HOLD_MS } from '../model/keys.ts';
import { desk } from '../state/desk.ts';
import { setBroadcast } from '../state/people/team.ts';
import { removeSelected } from '../state/rundown/deletion.ts';
import { addNote, addPage, duplicate, groupSelected } from '../state/rundown/rundown.ts';
import { useHold } from './useHold.ts';

export function TopBar() {
  const { file, titles, savedAt, selected, sheet } = desk.use((all) => all);
  // One field names the open sheet, so opening one closes the other, and pressing the button of
  // the open one closes it.
  const toggle = (name: 'files' | 'setup') => desk.set({ sheet: sheet === name ? null : name });
  // Lines of groups are selected under keys that begin with "group:". Copy and Group are off for
  // them, while Delete needs only that something is selected.
  const row = selected !== null && !selected.startsWith('group:');
  return (
    <>
      <div className="name">
        <button type="button" className="menu" aria-expanded={sheet === 'files'} onClick={() => toggle('files')}>
          <span dir="auto">{file ? titleOf(file, titles) : 'New rundown'}</span>
        </button>
        <small>{file ? savedAt && `Saved ${timeOfDay(savedAt)}` : 'Not named yet'}</small>
        <div className="tools">
          <Tool icon={StickyNote} label="Note" hint="Add a line for yourself; it never goes on air" run={addNote} />
          <Tool icon={Globe} label="Web page" hint="Add a web page for the outputs" run={addPage} />
          <Tool icon={Copy} label="Copy" hint="Copy the selected rows (Ctrl+D)" run={duplicate} off={!row} />
          <Tool
            icon={Group}
            label="Group"
            hint="Put the selected rows on one timeline (Ctrl+G)"
            run={groupSelected}
            off={!row}
          />
          <Tool
            icon={Trash2}
            label="Delete"
            hint="Delete the selected rows (Delete)"
            run={removeSelected}
            off={!selected}
          />
        </div>
      </div>
      <div className="team">
        <Team />
        <button
          type="button"
          className="button setup"
          aria-expanded={sheet === 'setup'}
          onClick={() => toggle('setup')}
        >
          Set up
        </button>
      </div>
      <Clock />
    </>
  );
}

interface ToolProps {
  /**
   * Stands for all icons of the library, as they share one component type.
   */
  icon: typeof Copy;
  label: string;
  hint: string;
  run: () => unknown;
  off?: boolean;
}

/**
 * The icon is renamed with a capital because JSX would take a lower case name for an HTML element.
 */
const Tool = ({ icon: Icon, label, hint, run, off = false }: ToolProps) => (
  <button type="button" title={hint} disabled={off} onClick={run}>
    <Icon size="1.2em" strokeWidth={1.75} />
    <span>{label}</span>
  </button>
);

/** It puts everything on air for a whole team, or takes it from them: held like the keys of the bottom row. */
function Team() {
  const { on, name } = desk.use((all) => all.team);
  // Flips the value last drawn; both ways to work the switch, by holding and by key, end here.
  const turn = () => setBroadcast(!on);
  // The hook gets the same time that goes to the style as --hold, so a change of HOLD_MS reaches
  // both. Its handlers are spread onto the button; its flags set the class and swap the words for
  // "Press and hold".
  const { isHeld, isBrief, pointer } = useHold(HOLD_MS, turn);
  const says = on ? `On air for ${name} too` : 'Team broadcast off';
  // A click made by a key has a detail of 0 and turns the switch at once. A click by pointer has 1
  // or more and is ignored here, as otherwise a short press would do what only a hold may do.
  return (
    <button
      type="button"
      role="switch"
      aria-checked={on}
      className={`switch ${isHeld ? 'holding' : ''}`}
      style={{ '--hold': `${HOLD_MS}ms` } as CSSProperties}
      {...pointer}
      onClick={({ detail }) => detail === 0 && turn()} // by a key
    >
      <i />
      <span>{isBrief ? 'Press and hold' : says}</span>
    </button>
  );
}
