import type { CSSProperties } from 'react';
import { cutKeyOf } from '../model/cutKey.ts';
import { type Deck as DeckState, deckOf, type KeyCap } from '../model/deck.ts';
import { CLEAR_HOLD_MS, HOLD_MS } from '../model/keys.ts';
import { atHand } from '../state/air/aim.ts';
import { press } from '../state/air/playout.ts';
import { desk } from '../state/desk.ts';
import { cut, switcher, useBuilding } from '../state/devices/switcher.ts';
import { breakable } from './breakable.ts';
import { useHold } from './useHold.ts';

interface Key {
  cap: string;
  title: string;
  /** How long a pointer stays on it before it acts. */
  hold: number;
}

const KEYS: (Key & { name: keyof DeckState })[] = [
  { name: 'in', cap: 'F1', title: 'In', hold: HOLD_MS },
  { name: 'out', cap: 'F2', title: 'Out', hold: HOLD_MS },
  { name: 'next', cap: 'F3', title: 'Next', hold: HOLD_MS },
  { name: 'send', cap: 'F4', title: 'Send change', hold: HOLD_MS },
  { name: 'clear', cap: 'F12', title: 'Clear all', hold: CLEAR_HOLD_MS },
];

/** The only place that changes the air. */
export function Deck({ clearHeld }: { clearHeld: boolean }) {
  const deck = deckOf(atHand(desk.use((all) => all)));
  const hasSwitcher = switcher.use(({ current }) => current !== null);
  const cap = (at: number, title = KEYS[at]!.title) => {
    const { name, ...key } = { ...KEYS[at]!, title };
    return <Cap key={name} {...key} does={deck[name]} act={() => press(name)} held={name === 'clear' && clearHeld} />;
  };
  return (
    <>
      <div className="deck play">{[0, 1, 2].map((at) => cap(at))}</div>
      <div className="deck send">
        {cap(3, hasSwitcher ? 'Send' : undefined)}
        {hasSwitcher && <CutCap />}
      </div>
      <div className="deck clear">
        <span />
        {cap(4)}
      </div>
    </>
  );
}

function CutCap() {
  const state = switcher.use((all) => all);
  const contact = desk.use((all) => all.contact);
  const building = useBuilding();
  return <Cap cap="F8" title="Cut" hold={HOLD_MS} does={cutKeyOf({ ...state, contact, building })} act={cut} />;
}

interface CapProps extends Key {
  does: KeyCap;
  act: () => void;
  held?: boolean;
}

function Cap({ cap, title, hold, does, act, held = false }: CapProps) {
  const { state, says, isLost } = does;
  const isOff = state === 'off';
  const { isHeld, pointer } = useHold(hold, act);
  return (
    <button
      type="button"
      tabIndex={-1}
      className={`${state} ${isHeld || (held && !isOff) ? 'holding' : ''}`}
      style={{ '--hold': `${hold}ms` } as CSSProperties}
      aria-disabled={isOff}
      {...pointer}
      onPointerDown={isOff && !isLost ? undefined : pointer.onPointerDown}
    >
      <kbd>{cap}</kbd>
      <strong>{title}</strong>
      <small>{breakable(says)}</small>
    </button>
  );
}
