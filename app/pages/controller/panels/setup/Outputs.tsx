/*
 * Offers a test picture for each output, the sound mixer and the settings of the stream. The
 * buttons keep no state of their own: whether a picture is shown is read from the health of the
 * outputs, and whether an output is busy from the air state.
 */
import { OUTPUTS } from '../../../../shared/air.ts';
import { isOnAir } from '../../model/tally.ts';
import { desk } from '../../state/desk.ts';
import { healthOf, openMixer, outputs, showTestPicture } from '../../state/devices/outputs.ts';
import { Stream } from './Stream.tsx';

/** What the desktop sends besides graphics: a picture to line up with, and a stream to a server. */
export function Outputs() {
  const air = desk.use((state) => state.air);
  const state = outputs.use((all) => all);
  return (
    <>
      <h3>Test picture</h3>
      <div className="line">
        {OUTPUTS.map((output) => {
          // Without known health this is false. An output on air can't be given a test picture,
          // but one that already shows it keeps its button, so the picture can be taken away
          // again.
          const isShown = healthOf(state, output)?.testPatternActive === true;
          return (
            <button
              type="button"
              className="button"
              key={output}
              aria-pressed={isShown}
              disabled={isOnAir(air, output) && !isShown}
              onClick={() => showTestPicture(output, !isShown)}
            >
              On output {output}
            </button>
          );
        })}
        <small>With a tone every second. It makes room for the first graphic.</small>
      </div>
      <h3>Sound</h3>
      <div className="line">
        <button type="button" className="button" onClick={openMixer}>
          Open the mixer
        </button>
        <small>Microphones, levels and buffers.</small>
      </div>
      <Stream />
    </>
  );
}
