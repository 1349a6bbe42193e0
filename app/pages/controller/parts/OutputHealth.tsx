import { desktop } from '../../shared/desktop.ts';
import type { Output } from '../model/air.ts';
import { healthOf, outputs } from '../state/outputs.ts';

const RECEIVERS = ['No receiver', '1 receiver'];

/** One quiet line about the way out: it says more only when something is wrong. */
export function OutputHealth({ output }: { output: Output }) {
  const state = outputs.use((all) => all);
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
  const { connectedReceivers, sentFps } = health;
  return (
    <div className="stats">
      <span>NDI on</span>
      <span>{RECEIVERS[connectedReceivers] ?? `${connectedReceivers} receivers`}</span>
      {/* one a second while nobody watches */}
      <span>{connectedReceivers > 0 && `${sentFps.toFixed(0)} fps`}</span>
    </div>
  );
}
