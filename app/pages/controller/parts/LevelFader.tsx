import type { CSSProperties } from 'react';

/** Near the middle it is the file's own level. */
const CATCH = 0.06;

/** From nothing to twice the file's own level. */
export function LevelFader({ gain, set }: { gain: number; set: (gain: number) => void }) {
  const decibels = (20 * Math.log10(gain)).toFixed(1).replace(/\.0$/, '').replace('-', '−');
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
        onChange={({ target }) => set(Math.abs(target.valueAsNumber - 1) < CATCH ? 1 : target.valueAsNumber)}
        // The arrow keys are for the list again.
        onPointerUp={({ currentTarget }) => currentTarget.blur()}
      />
      <output>{gain ? `${decibels} dB` : 'off'}</output>
    </>
  );
}
