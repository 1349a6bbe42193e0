import { useEffect, useState } from 'react';
import { desktop, type NdiStatus } from '../../../shared/desktop.ts';
import { OUTPUTS, type Output } from '../../model/air.ts';
import { attempt, desk } from '../../state/desk.ts';
import { Stream } from './Stream.tsx';

/** What the desktop sends besides graphics: a picture to line up with, and a stream to a server. */
export function Outputs() {
  const air = desk.use((state) => state.air);
  const [status, setStatus] = useState<NdiStatus>();
  useEffect(() => {
    void desktop!.getNdiStatus().then(setStatus);
    return desktop!.onNdiStatus(setStatus);
  }, []);
  const isShown = (output: Output) => status?.outputs[`render${output}`]?.testPatternActive === true;
  const isOnAir = (output: Output) => [...air.values()].some(({ outputs }) => outputs.includes(output));
  const turn = (output: Output) =>
    attempt('The test picture did not change', () =>
      desktop!.controlNdiTestPattern({ outputId: `render${output}`, enabled: !isShown(output) }),
    );
  return (
    <>
      <h3>Test picture</h3>
      <div className="line">
        {OUTPUTS.map((output) => (
          <button
            type="button"
            className="button"
            key={output}
            aria-pressed={isShown(output)}
            disabled={isOnAir(output) && !isShown(output)}
            onClick={() => turn(output)}
          >
            On output {output}
          </button>
        ))}
        <small>With a tone every second. It never covers what is on air.</small>
      </div>
      <Stream />
    </>
  );
}
