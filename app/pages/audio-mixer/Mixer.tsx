/*
 * Lays out the mixer's window: a clock, one desk for each output, then settings and foot. Whether
 * microphones were refused comes from the shared microphone state, so the notice appears and goes
 * with it, and its button starts another search.
 */
import { OUTPUTS } from '../../shared/air.ts';
import { Clock } from '../shared/parts/Clock.tsx';
import { Foot } from './parts/Foot.tsx';
import { OutputDesk } from './parts/OutputDesk.tsx';
import { Settings } from './parts/Settings.tsx';
import { lookForMicrophones, microphones } from './state/microphones.ts';

export function Mixer() {
  const refused = microphones.use((state) => state.refused);
  return (
    <>
      <h1>Audio mixer</h1>
      <Clock />
      <div className="desks">
        {OUTPUTS.map((output) => (
          <OutputDesk key={output} output={output} />
        ))}
        {refused && (
          <p className="refused">
            <b>▲ This window may not hear microphones</b>
            Allow it in the settings of this computer.
            <button type="button" className="button" onClick={lookForMicrophones}>
              Look again
            </button>
          </p>
        )}
      </div>
      <Settings />
      <Foot />
    </>
  );
}
