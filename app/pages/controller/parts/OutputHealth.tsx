import { useEffect, useState } from 'react';
import { desktop, type NdiStatus } from '../../shared/desktop.ts';
import type { Output } from '../model/air.ts';

/** One quiet line about the way out: it says more only when something is wrong. */
export function OutputHealth({ output }: { output: Output }) {
  const [status, setStatus] = useState<NdiStatus | null>(null);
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
  return (
    <div className="stats">
      <span>NDI on</span>
      <span>{connectedReceivers === 1 ? '1 receiver' : `${connectedReceivers} receivers`}</span>
      <span>{sentFps.toFixed(0)} fps</span>
      <span>{droppedFrames} dropped</span>
    </div>
  );
}
