import type { CSSProperties } from 'react';
import { decibels } from '../decibels.ts';

/** Near the middle a pulled fader catches the file's own level; the arrow keys would never leave it. */
const CATCH = 0.06;
const levelOf = (fader: HTMLInputElement) => {
  const isCaught = fader.matches(':active') && Math.abs(fader.valueAsNumber - 1) < CATCH;
  return isCaught ? 1 : fader.valueAsNumber;
};

/** From nothing to twice the file's own level. */
export function LevelFader({ gain, set }: { gain: number; set: (gain: number) => void }) {
  return (
    <>
      <input
        type="range"
        className="fader"
        aria-label="Level"
        min={0}
        max={2}
        step={0.01}
        value={gain}
        style={{ '--at': `${50 * gain}%` } as CSSProperties}
        onChange={({ target }) => set(levelOf(target))}
        // The arrow keys are for the list again.
        onPointerUp={({ currentTarget }) => currentTarget.blur()}
      />
      <output>{decibels(gain)}</output>
    </>
  );
}
