/*
 * Offers the microphones of this computer with one button for each output, so a single microphone
 * can be put on several outputs. The devices come from the microphones store and the pressed state
 * from the engine's status. A click therefore changes no state here: the button turns only when a
 * later status has the microphone on that output or has it no longer.
 */
import { OUTPUTS } from '../../../shared/air.ts';
import { useCloseOutside } from '../../shared/useCloseOutside.ts';
import { microphonesOn } from '../model/strips.ts';
import { engine } from '../state/engine.ts';
import { addMicrophone, microphones, removeMicrophone } from '../state/microphones.ts';

/** Every microphone of this computer, and where it is heard. */
export function AddMicrophone({ close }: { close: () => void }) {
  const devices = microphones.use((state) => state.devices);
  const status = engine.use((state) => state.status);
  useCloseOutside(true, close);
  return (
    <section className="sheet mics" aria-label="Microphones of this computer">
      <ul>
        {devices.map((device) => (
          <li key={device.id}>
            <span dir="auto">{device.name}</span>
            {OUTPUTS.map((output) => {
              // Matched by device id within this output's strips, as the same device may have a
              // strip on another output too.
              const isOn = microphonesOn(status, output).some(({ inputId }) => inputId === device.id);
              return (
                <button
                  type="button"
                  className="button"
                  key={output}
                  aria-pressed={isOn}
                  onClick={() => (isOn ? removeMicrophone(output, device.id) : addMicrophone(output, device))}
                >
                  Output {output}
                </button>
              );
            })}
          </li>
        ))}
      </ul>
      <p>
        {devices.length
          ? 'A new microphone is muted until you open it.'
          : 'No microphone is connected. Plug one in: it appears here by itself.'}
      </p>
    </section>
  );
}
