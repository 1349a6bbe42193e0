import { useRef } from 'react';
import { desktop } from '../../shared/desktop.ts';
import type { Output } from '../model/air.ts';
import { healthOf, outputs } from '../state/outputs.ts';

const RECEIVERS = ['No receiver', '1 receiver'];

/** One quiet line about the way out: it says more only when something is wrong. */
export function OutputHealth({ output }: { output: Output }) {
  const state = outputs.use((all) => all);
  const unseen = useRef(0);
  if (!desktop) {
    return (
      <div className="stats">
        <a href={`/${output}`} target="_blank" rel="noreferrer">
          Open output {output} in a window
        </a>
      </div>
    );
  }
  const health = healthOf(state, output);
  if (!state.status?.started || !health) return <div className="stats warn">▲ NDI is off</div>;
  if (health.lastError) return <div className="stats warn">▲ {health.lastError.message}</div>;
  const { connectedReceivers, sentFps, droppedFrames } = health;
  // Nobody watches: pictures are sent once a second, and the others don't count as lost.
  if (!connectedReceivers) unseen.current = droppedFrames;
  return (
    <div className="stats">
      <span>NDI on</span>
      <span>{RECEIVERS[connectedReceivers] ?? `${connectedReceivers} receivers`}</span>
      {connectedReceivers > 0 && (
        <>
          <span>{sentFps.toFixed(0)} fps</span>
          <span>{droppedFrames - unseen.current} dropped</span>
        </>
      )}
    </div>
  );
}
