/*
 * Draws the strips of the desk. Microphone and Master each work out a peak, a caption and their
 * state, and hand them to one shared Strip, which adds fader, meter, gaps, key and mute button.
 * Levels come from useLevel, so a strip shows a move at once, before the outputs have confirmed
 * it.
 */
import type { CSSProperties, ReactNode } from 'react';
import type { Output } from '../../../shared/air.ts';
import type { MicrophoneStatus } from '../../../shared/outputs.ts';
import { heightOf, inDecibels, MARKS } from '../model/scale.ts';
import { type Strip as About, idOf, keyOf } from '../model/strips.ts';
import { engine } from '../state/engine.ts';
import { gaps, inGaps } from '../state/gaps.ts';
import { useKeyOf } from '../state/keys.ts';
import { toggleMute, useLevel } from '../state/levels.ts';
import { microphones, peaks } from '../state/microphones.ts';
import { Fader } from './Fader.tsx';

export function Microphone({ microphone }: { microphone: MicrophoneStatus }) {
  const { outputId, inputId, name } = microphone;
  // Kept by device, not by strip: a microphone on two outputs shows the same peak on both.
  const peak = peaks.use((all) => all[inputId] ?? 0);
  const isLost = microphones.use(({ lost }) => lost.has(inputId));
  const { muted } = useLevel(microphone);
  // A strip without an inputId stands for the output's master.
  const { muted: isOutputMuted } = useLevel({ outputId });
  // The sound has to pass both mutes. An open microphone on a muted output says "Open", not "ON
  // AIR"; a muted one says "Muted" whatever the master does.
  const isOnAir = !muted && !isOutputMuted;
  const says = isOnAir ? 'ON AIR' : muted ? 'Muted' : 'Open';
  return (
    <Strip about={microphone} name={name} peak={peak} isOpen={!muted} isOnAir={isOnAir} says={says}>
      {isLost && '▲ Not there'}
    </Strip>
  );
}

export function Master({ output }: { output: Output }) {
  // Measured by the engine, unlike a microphone's peak, which this page takes from the samples it
  // hears.
  const peak = engine.use(({ status }) => status?.outputs[idOf(output)]?.audioPeak ?? 0);
  const about = { outputId: idOf(output) };
  const { muted } = useLevel(about);
  return <Strip about={about} name={`Output ${output}`} peak={peak} isMaster says={muted ? 'Muted' : 'Master'} />;
}

interface Props {
  /**
   * Identifies the strip for its level, key and gaps alike.
   */
  about: About;
  name: string;
  peak: number;
  says: string;
  isOpen?: boolean;
  isOnAir?: boolean;
  isMaster?: boolean;
  /**
   * A warning that takes the place of the gap count; when it is false or absent, the count shows
   * if above zero.
   */
  children?: ReactNode;
}

function Strip({ about, name, peak, says, isOpen = false, isOnAir = false, isMaster = false, children }: Props) {
  const { gain, muted } = useLevel(about);
  const key = useKeyOf(about);
  const count = gaps.use((all) => all[keyOf(about)] ?? 0);
  // The class "open" follows the microphone's own mute and "air" needs the output open too, so a
  // strip can be open without being on air. A master is given neither.
  const kind = [isOpen && 'open', isOnAir && 'air', isMaster && 'master'].filter(Boolean).join(' ');
  return (
    <section className={`strip-of ${kind}`} aria-label={name}>
      <div className="lit">{says}</div>
      <header dir="auto">{name}</header>
      <div className="run-of">
        <div className="scale">
          {MARKS.map(({ place, text }) => (
            <span key={place} style={{ '--at': `${place}%` } as CSSProperties}>
              {text}
            </span>
          ))}
        </div>
        <Fader about={about} name={name} gain={gain} />
        <div className="meter" style={{ '--peak': `${heightOf(peak).toFixed(1)}%` } as CSSProperties} />
      </div>
      <output>{inDecibels(gain)}</output>
      <p className="gaps">{children || (count > 0 && `▲ ${inGaps(count)}`)}</p>
      <button type="button" className="button" onClick={() => toggleMute(about)}>
        {key && <kbd>{key}</kbd>}
        {muted ? 'Open' : 'Mute'}
      </button>
    </section>
  );
}
