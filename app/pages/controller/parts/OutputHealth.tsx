import { useEffect, useRef, useState } from 'react';
import { desktop, type NdiStatus } from '../../shared/desktop.ts';
import type { Output } from '../model/air.ts';

const RECEIVERS = ['No receiver', '1 receiver'];

/** One quiet line about the way out: it says more only when something is wrong. */
export function OutputHealth({ output }: { output: Output }) {
  const [status, setStatus] = useState<NdiStatus | null>(null);
  const unseen = useRef(0);
  useEffect(() => {
    void desktop?.getNdiStatus().then(setStatus);
    return desktop?.onNdiStatus(setStatus);
  }, []);

  if (!desktop) {
    return (
      <div className="stats">
        <a href={`/${output}`} target="_blank" rel="noreferrer">
          Open output {output} in a window
        </a>
      </div>
    );
  }
  const health = status?.outputs[`render${output}`];
  if (!status?.started || !health) return <div className="stats warn">▲ NDI is off</div>;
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
