/*
 * Holds the controls that concern whole outputs: the test tone, the sound of clips on this
 * computer, and the buffers. The tone and the buffers are drawn from the engine's status, while
 * the switch for clips keeps its own copy. Requests go through ask, so a failure appears at the
 * foot.
 */
import { useState } from 'react';
import { OUTPUTS } from '../../../shared/air.ts';
import { desktop } from '../../shared/desktop.ts';
import { areClipsHeardHere, hearClipsHere, settingsIn } from '../../shared/outputSettings.ts';
import { idOf } from '../model/strips.ts';
import { ask, engine } from '../state/engine.ts';
import { pictures } from '../state/pictures.ts';
import { Buffers } from './Buffers.tsx';

/** The line-up tone, what is heard in this room, and how much the outputs hold back. */
export function Settings() {
  const status = engine.use((state) => state.status);
  // Buffers is drawn only when there are settings, so it needn't handle a missing status.
  const settings = status && settingsIn(status);
  return (
    <section className="set">
      <h2>Test tone</h2>
      <TestTone />
      <p>1 kHz and a picture, once a second, to line up sound and picture.</p>
      <HearHere />
      <hr />
      {settings && <Buffers settings={settings} />}
    </section>
  );
}

function TestTone() {
  const status = engine.use((state) => state.status);
  // A covered output can't have its tone switched on, but a tone that is already on can still be
  // switched off.
  const covered = pictures.use((all) => all);
  return (
    <div className="pair">
      {OUTPUTS.map((output) => {
        const outputId = idOf(output);
        const isOn = status?.outputs[outputId]?.testPatternActive === true;
        return (
          <button
            type="button"
            className="button"
            key={output}
            aria-pressed={isOn}
            disabled={covered[output] === true && !isOn}
            onClick={() =>
              ask('The test tone did not change', () => desktop!.controlNdiTestPattern({ outputId, enabled: !isOn }))
            }
          >
            On output {output}
          </button>
        );
      })}
    </div>
  );
}

function HearHere() {
  // Passed without a call: React runs it for the first render only, and from then on toggle keeps
  // the state.
  const [isHeard, setHeard] = useState(areClipsHeardHere);
  const toggle = () =>
    ask('The sound here did not change', async () => {
      // Awaited first, so that a failure skips the next line and the switch stays where it was.
      await hearClipsHere(desktop!, !isHeard);
      setHeard(!isHeard);
    });
  return (
    <button type="button" role="switch" aria-checked={isHeard} className="switch" onClick={toggle}>
      <i />
      <span>Hear clips on this computer, too</span>
    </button>
  );
}
