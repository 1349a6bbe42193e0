/*
 * Draws the keys for the air in three parts and the Cut key when there is a switcher. deckOf works
 * out from the desk's state what each key would do, and Cap shows that and turns a hold or a bare
 * click into the action. The keys of KEYS go through press with their name; Cut has its own state
 * and its own action.
 */
import type { CSSProperties } from 'react';
import { cutKeyOf } from '../model/cutKey.ts';
import { type Deck as DeckState, deckOf, type KeyCap } from '../model/deck.ts';
import { AIR_KEYS, CLEAR_HOLD_MS, HOLD_MS } from '../model/keys.ts';
import { atHand } from '../state/air/aim.ts';
import { press } from '../state/air/playout.ts';
import { desk } from '../state/desk.ts';
import { cut, switcher, useBuilding } from '../state/devices/switcher.ts';
import { breakable } from './breakable.ts';
import { useBareClick } from './useBareClick.ts';
import { useClearClicks } from './useClearClicks.ts';
import { useHold } from './useHold.ts';

type Part = 'play' | 'send' | 'clear';

interface Key {
  title: string;
  /** How long a pointer stays on it before it acts. */
  hold: number;
}

/** In the order in which they stand in their part of the row. */
const KEYS: Record<keyof DeckState, Key & { part: Part }> = {
  in: { part: 'play', title: 'In', hold: HOLD_MS },
  out: { part: 'play', title: 'Out', hold: HOLD_MS },
  next: { part: 'play', title: 'Next', hold: HOLD_MS },
  send: { part: 'send', title: 'Send change', hold: HOLD_MS },
  clear: { part: 'clear', title: 'Clear all', hold: CLEAR_HOLD_MS },
};
const NAMES = Object.keys(KEYS) as (keyof DeckState)[];

/** The keys that change the air, with what each would do now. */
export function Deck({ clearHeld }: { clearHeld: boolean }) {
  const deck = deckOf(atHand(desk.use((all) => all)));
  const hasSwitcher = switcher.use(({ current }) => current !== null);
  const clearing = useClearClicks(deck.clear);
  // Only the words are replaced while clearing has something to say; the state of the key still
  // comes from the deck.
  const shown = { ...deck, clear: { ...deck.clear, says: clearing.says ?? deck.clear.says } };
  // Clear differs from the others twice: it lights up when clearHeld says so, and a click without
  // a pointer goes to clearing.click instead of straight to press.
  const caps = (part: Part) =>
    NAMES.filter((name) => KEYS[name].part === part).map((name) => (
      <Cap
        key={name}
        cap={AIR_KEYS[name]}
        title={name === 'send' && hasSwitcher ? 'Send' : KEYS[name].title}
        hold={KEYS[name].hold}
        does={shown[name]}
        act={() => press(name)}
        click={name === 'clear' ? clearing.click : undefined}
        held={name === 'clear' && clearHeld}
      />
    ));
  return (
    <>
      <div className="deck play">{caps('play')}</div>
      <div className="deck send">
        {caps('send')}
        {hasSwitcher && <CutCap />}
      </div>
      <div className="deck clear">
        <span />
        {caps('clear')}
      </div>
    </>
  );
}

/**
 * Stands apart so that its state is followed only while there is a switcher.
 */
function CutCap() {
  const state = switcher.use((all) => all);
  const contact = desk.use((all) => all.contact);
  const building = useBuilding();
  return (
    <Cap cap={AIR_KEYS.cut} title="Cut" hold={HOLD_MS} does={cutKeyOf({ ...state, contact, building })} act={cut} />
  );
}

interface CapProps extends Key {
  cap: string;
  does: KeyCap;
  act: () => void;
  /** For who has no pointer, when it isn't the same. */
  click?: (() => void) | undefined;
  held?: boolean;
}

function Cap({ cap, title, hold, does, act, click = act, held = false }: CapProps) {
  const { state, says, isLost } = does;
  // An off key is marked with aria-disabled and not disabled, so it still gets events. Its
  // pointerdown is therefore taken away, after the spread that would set it, and no hold begins.
  // An off key that is lost keeps it and can be held.
  const isOff = state === 'off';
  // The same number of milliseconds goes to the timer here and to the style as --hold, so what the
  // style draws can keep step with it.
  const { isHeld, pointer } = useHold(hold, act);
  const bare = useBareClick(click);
  return (
    <button
      type="button"
      tabIndex={-1}
      className={`${state} ${isHeld || (held && !isOff) ? 'holding' : ''}`}
      style={{ '--hold': `${hold}ms` } as CSSProperties}
      aria-disabled={isOff}
      {...bare}
      {...pointer}
      onPointerDown={isOff && !isLost ? undefined : pointer.onPointerDown}
    >
      <kbd>{cap}</kbd>
      <strong>{title}</strong>
      <small>{breakable(says)}</small>
    </button>
  );
}
