/*
 * Shows one request for control at a time and passes the operator's choice to that request's own
 * `answer`.
 */
import { network } from '../state/network.ts';

/** Somebody in the network wants to control the music here. */
export function Ask() {
  // Only the first request is taken; the next one shows once this has left the list.
  const [ask] = network.use((state) => state.asks);
  if (!ask) return <div />;
  const { name, address, answer } = ask;
  return (
    <div className="ask" role="alertdialog" aria-label="Request for control">
      <span>
        <b dir="auto">Let {name} in?</b>
        <small>{address} wants control</small>
      </span>
      <button type="button" className="button" onClick={() => answer(true)}>
        Allow
      </button>
      <button type="button" className="button" onClick={() => answer(false)}>
        Refuse
      </button>
    </div>
  );
}
