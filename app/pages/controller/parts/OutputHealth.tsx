/*
 * Draws the status line of one output as the first case that applies. Without a desktop it is a
 * link to the output, and until a status has arrived it stays empty. After that, trouble with the
 * engine comes before trouble with the stream, and only when neither is left does it show
 * receivers and frame rate. Each case returns, so the order of the checks is their priority and
 * later ones build on earlier ones.
 */
import type { Output } from '../../../shared/air.ts';
import { desktop } from '../../shared/desktop.ts';
import { forgetStream, healthOf, isHitched, outputs, startOutputs } from '../state/devices/outputs.ts';

/**
 * Indexed by the count of receivers: 0 and 1 find their words here, while 2 finds nothing and
 * falls back to "2 receivers".
 */
const RECEIVERS = ['No receiver', '1 receiver'];
const STREAMS: Record<string, string> = {
  connecting: ', stream starts',
  live: ', streaming',
  stopping: ', stream ends',
};

/** One quiet line about the ways out: it says more only when something is wrong. */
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
  if (!state.status) return <div className="stats" />;
  const health = healthOf(state, output);
  if (!state.status.available || !health) {
    return <Trouble says={health?.lastError?.message ?? 'NDI is off'} label="Try again" act={startOutputs} />;
  }
  if (health.lastError) return <Trouble says={health.lastError.message} />;
  // The state holds a single stream, so one that belongs to another output counts as none here.
  const stream = state.stream?.outputId === `render${output}` ? state.stream : null;
  if (stream?.state === 'error') {
    return <Trouble says="The stream broke off" title={stream.message} label="Dismiss" act={forgetStream} />;
  }
  if (stream && isHitched(stream)) return <Trouble says={stream.message} />;
  const { connectedReceivers, sentFps } = health;
  return (
    <div className="stats">
      <span>NDI on{stream && STREAMS[stream.state]}</span>
      <span>{RECEIVERS[connectedReceivers] ?? `${connectedReceivers} receivers`}</span>
      {/* one a second while nobody watches */}
      <span>{connectedReceivers > 0 && `${sentFps.toFixed(0)} fps`}</span>
    </div>
  );
}

function Trouble({
  says,
  title = says,
  label,
  act,
}: {
  says: string;
  title?: string;
  label?: string;
  act?: () => unknown;
}) {
  return (
    <div className="stats warn">
      <span title={title}>▲ {says}</span>
      {act && (
        <button type="button" className="link" onClick={act}>
          {label}
        </button>
      )}
    </div>
  );
}
