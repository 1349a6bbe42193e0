/*
 * Sets up, starts and stops one live stream through the desktop program. Three things meet here:
 * the stored profiles, the status that the desktop reports, and a draft of typed values that
 * outlives the component. The draft is laid over the active profile, and the result is what gets
 * stored and what the stream starts with. While a stream runs, the fields are hidden and the
 * choice of profile is locked.
 */
import { useEffect, useState } from 'react';
import { isStreaming, type RtmpConfig, type RtmpProfileStore, type RtmpStatus } from '../../../../shared/outputs.ts';
import { desktop } from '../../../shared/desktop.ts';
import { attempt } from '../../../shared/notices.ts';
import { createStore } from '../../../shared/store.ts';
import { Delete } from '../../parts/Delete.tsx';
import { Segments } from '../../parts/FieldLine.tsx';
import { TextField } from '../../parts/TextField.tsx';
import { isHitched } from '../../state/devices/outputs.ts';

/** A computer without a key store forgets the stream key at once, the controller only when it closes. */
const draft = createStore<{ typed: Partial<RtmpConfig> }>({ typed: {} });

/** One output as a live stream to a server, with the addresses that were used before. */
export function Stream() {
  const [store, setStore] = useState<RtmpProfileStore>();
  const [status, setStatus] = useState<RtmpStatus>();
  const { typed } = draft.use((all) => all);
  const setTyped = (typed: Partial<RtmpConfig>) => draft.set({ typed });
  // Reads both once and then follows the reported status. The function that onRtmpStatus returns
  // is the cleanup, so the subscription ends with the component.
  useEffect(() => {
    void desktop!.listRtmpProfiles().then(setStore);
    void desktop!.getRtmpStatus().then(setStatus);
    return desktop!.onRtmpStatus(setStatus);
  }, []);
  const active = store?.profiles.find(({ id }) => id === store.activeProfileId);
  // Until both answers are in, or when no profile has the active id, nothing is drawn.
  if (!store || !active || !status) return null;

  // Typed values win over stored ones: with server A stored and B typed, B is used along with the
  // stored name. A field cleared by hand wins too, as the spread goes by presence, not by content.
  const { streamName, server, streamKey, outputId } = { ...active, ...typed };
  // Picks just the fields of a configuration, so that the rest of the profile, such as its id, is
  // not passed on.
  const config = { streamName, server, streamKey, outputId };
  const runs = isStreaming(status);
  // For actions that answer with a new store. The draft belongs to the profile chosen before and
  // is dropped on success, or its server and key would cover those of the next one. After a
  // failure both draft and store stay as they were.
  const change = async (what: string, run: () => Promise<RtmpProfileStore>) => {
    const changed = await attempt(what, run);
    if (!changed) return;
    setTyped({});
    setStore(changed);
  };
  // The draft is set before storing, so the typed value remains in use even if storing fails.
  // `config` still has the values of this render, which is why the patch is laid over it once
  // more. The profiles are then read again, since the list shows their names and servers.
  const keep = async (patch: Partial<RtmpConfig>) => {
    const next = { ...typed, ...patch };
    setTyped(next);
    await attempt('The stream was not stored', async () => {
      await desktop!.saveRtmpConfig({ ...config, ...patch });
      setStore(await desktop!.listRtmpProfiles());
    });
    // Returned after a failure as well, because the draft holds the value either way.
    return next;
  };

  return (
    <>
      <h3>Stream to a server</h3>
      <KeptStreams store={store} isLocked={runs} change={change} />
      {!runs && (
        <div className="line wrap">
          <TextField label="Name" value={streamName} save={(streamName) => keep({ streamName })} />
          <TextField label="Server" placeholder="rtmps://…" value={server} save={(server) => keep({ server })} />
          <TextField
            secret
            label="Stream key"
            placeholder="Stream key"
            value={streamKey}
            save={(streamKey) => keep({ streamKey })}
          />
        </div>
      )}
      <div className="line">
        {!runs && (
          <Segments
            value={outputId}
            choices={[
              { value: 'render1', label: 'Output 1' },
              { value: 'render2', label: 'Output 2' },
            ]}
            set={(value) => keep({ outputId: String(value) })}
          />
        )}
        {runs ? (
          <button
            type="button"
            className="button"
            onClick={() => attempt('The stream goes on', desktop!.disconnectRtmp)}
          >
            Stop the stream
          </button>
        ) : (
          <>
            <button
              type="button"
              className="button go"
              onClick={() => attempt('The stream did not start', () => desktop!.connectRtmp(config))}
            >
              Start the stream
            </button>
            <button
              type="button"
              className="link"
              onClick={() => change('No stream was added', desktop!.createRtmpProfile)}
            >
              Add another
            </button>
          </>
        )}
        <small>{health(status)}</small>
      </div>
    </>
  );
}

interface KeptProps {
  /**
   * The delete key needs at least two profiles, so the last one can't be removed here; Stream
   * draws nothing without an active one.
   */
  store: RtmpProfileStore;
  /** While one runs, it stays the one that is chosen. */
  isLocked: boolean;
  /**
   * `run` has to resolve to the complete store, as its result replaces the one on show.
   */
  change: (what: string, run: () => Promise<RtmpProfileStore>) => Promise<void>;
}

/** The streams that were set up, and which of them is chosen. */
const KeptStreams = ({ store: { profiles, activeProfileId }, isLocked, change }: KeptProps) => (
  <ul className="kept">
    {profiles.map(({ id, streamName, server }) => (
      <li key={id}>
        <button
          type="button"
          aria-pressed={id === activeProfileId}
          disabled={isLocked}
          onClick={() => change('The stream was not chosen', () => desktop!.selectRtmpProfile(id))}
        >
          <b>{streamName}</b>
          <small>{server}</small>
        </button>
        {profiles.length > 1 && !isLocked && (
          <Delete remove={() => change('The stream was not deleted', () => desktop!.deleteRtmpProfile(id))} />
        )}
      </li>
    ))}
  </ul>
);

/**
 * Trouble is checked first, so a hitched stream shows its message even while live. The figures are
 * for a live stream only: `render2` at 29.97 frames reads "Output 2 is live, 30 fps", followed by
 * the dropped frames.
 */
function health(status: RtmpStatus): string {
  const { state, message, outputId, encodedFps, droppedFrames } = status;
  if (state === 'error' || isHitched(status)) return `▲ ${message}`;
  if (state !== 'live') return message;
  return `Output ${outputId.at(-1)} is live, ${encodedFps.toFixed(0)} fps, ${droppedFrames} dropped`;
}
