/*
 * Draws one output with its tally, a strip for each of its microphones, its master, and the sheet
 * for adding more. All of it is read from the engine's status; only whether the sheet is open is
 * kept here. The button for the sheet is disabled while listening is refused.
 */
import { type CSSProperties, useState } from 'react';
import type { Output } from '../../../shared/air.ts';
import { heardOn, idOf, keyOf, microphonesOn } from '../model/strips.ts';
import { engine } from '../state/engine.ts';
import { microphones } from '../state/microphones.ts';
import { AddMicrophone } from './AddMicrophone.tsx';
import { Master, Microphone } from './Strip.tsx';

/** One output: what is heard on it, a strip for each microphone, and its master. */
export function OutputDesk({ output }: { output: Output }) {
  const status = engine.use((state) => state.status);
  const refused = microphones.use((state) => state.refused);
  const [isAdding, setAdding] = useState(false);
  // The strips' count plus one, for the master, goes to the style sheet as --strips.
  const inputs = microphonesOn(status, output);
  const heard = heardOn(status, output);
  // Without a status both are undefined and count as off.
  const { testPatternActive: isToned, audioMasterMuted: isMuted } = status?.outputs[idOf(output)] ?? {};
  // The tone counts as on air even when the master is muted or no source is heard, so the label
  // below has to ask for it first.
  const isOnAir = isToned || (heard.length > 0 && !isMuted);
  return (
    <section
      className={`group-of ${isOnAir ? 'air' : ''} ${isToned ? 'toned' : ''}`}
      style={{ '--strips': inputs.length + 1 } as CSSProperties}
      aria-label={`Output ${output}`}
    >
      <div className="tally">
        <span className="n">{output}</span>
        <span>
          {isToned ? 'Test tone' : isOnAir ? 'ON AIR' : isMuted ? 'Muted' : 'Quiet'}{' '}
          <small dir="auto">{isToned ? 'Nothing else is heard; faders and mutes don’t count' : heard.join(', ')}</small>
        </span>
      </div>
      <div className="strips">
        {inputs.map((input) => (
          <Microphone key={keyOf(input)} microphone={input} />
        ))}
        <button
          type="button"
          className="plus"
          aria-expanded={isAdding}
          disabled={refused}
          onClick={() => setAdding(!isAdding)}
        >
          Add a microphone
        </button>
        <Master output={output} />
      </div>
      {isAdding && <AddMicrophone close={() => setAdding(false)} />}
    </section>
  );
}
