import { spoken } from '../state/spoken.ts';

/** What a screen reader says by itself of the show; what went wrong it reads at the foot. */
export function Spoken() {
  const { words, turn } = spoken.use((all) => all);
  return (
    <p className="said" role="status">
      {/* the same words are said again */}
      <span key={turn}>{words}</span>
    </p>
  );
}
