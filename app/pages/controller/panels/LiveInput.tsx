/*
 * Lists the video sources found in the network and shows the picture of the one being watched. The
 * list comes from the liveInput store, but which source is watched is read from the receiver
 * status in the outputs store, so a click only calls watchSource and the panel changes when that
 * status does. While a source is watched, Picture hands its canvas to followPicture and judges by
 * seenAt whether the picture still moves.
 */
import './liveInput.css';
import { useEffect, useRef } from 'react';
import type { NdiReceiverStatus, NdiSource } from '../../../shared/outputs.ts';
import { useSteadyNow } from '../../shared/now.ts';
import {
  followPicture,
  followSources,
  liveInput,
  lookForSources,
  stopWatching,
  watchSource,
} from '../state/devices/liveInput.ts';
import { outputs } from '../state/devices/outputs.ts';

/** So long a picture may stand still before it counts as lost. */
const LOST_AFTER_S = 3;

/** A camera of the network, to look at: it goes to no output. */
export function LiveInputPanel() {
  const sources = liveInput.use((state) => state.sources);
  const receiver = outputs.use(({ status }) => status?.receiver);
  const watched = receiver?.source;
  // The function is itself the effect, so whatever it returns is what React calls when the panel
  // goes.
  useEffect(followSources, []);
  return (
    <div className="live-input">
      <div className="watch">
        {watched ? (
          <Picture key={watched.name} receiver={receiver} watched={watched} />
        ) : (
          <Nothing count={sources.length} />
        )}
      </div>
      <div className="list">
        {sources.map((source) => (
          <button
            type="button"
            key={`${source.name} ${source.urlAddress}`}
            aria-pressed={isSame(source, watched)}
            onClick={() => watchSource(source)}
          >
            <span dir="auto">{source.name}</span>
            <small>{source.urlAddress?.replace(/:\d+$/, '')}</small>
          </button>
        ))}
      </div>
    </div>
  );
}

/** One that came back may have another address. */
const isSame = (source: NdiSource, watched?: NdiSource | null) => source.name === watched?.name;

function Nothing({ count }: { count: number }) {
  return (
    <>
      <div className="mon">{count > 0 && 'Choose a source'}</div>
      <div>
        <p>
          {count === 0 && 'No NDI source in this network. One that starts appears here by itself.'}
          {count > 0 && `${count} ${count === 1 ? 'source' : 'sources'} in this network`}
        </p>
        <button type="button" className="button" onClick={lookForSources}>
          Look again
        </button>
      </div>
    </>
  );
}

/**
 * The panel keys this by the source's name, so another source gets a fresh canvas and
 * followPicture starts anew; the effect's empty list relies on that.
 */
function Picture({ receiver, watched }: { receiver: NdiReceiverStatus; watched: NdiSource }) {
  const canvas = useRef<HTMLCanvasElement>(null);
  const seenAt = liveInput.use((state) => state.seenAt);
  // Whole seconds, rounded down: 2900 ms of silence gives 2 and still counts as a picture, 3000 ms
  // gives 3 and is lost.
  const silence = Math.floor((useSteadyNow() - seenAt) / 1000);
  const isLost = silence >= LOST_AFTER_S;
  // React sets refs before effects run and the canvas is rendered in each case, so it can't be
  // null here.
  useEffect(() => followPicture(canvas.current!), []);
  return (
    <>
      <div className={`mon ${isLost ? 'lost' : ''}`}>
        <canvas ref={canvas} width={640} height={360} />
      </div>
      <div>
        <b dir="auto">{watched.name}</b>
        {isLost && <p className="warn">▲ {lossOf(receiver, silence)}</p>}
        {!isLost && (
          <p>
            {receiver.droppedFrames} dropped
            <br />
            Buffer {receiver.targetBufferMs} ms
          </p>
        )}
        <button type="button" className="button" onClick={stopWatching}>
          Stop
        </button>
      </div>
    </>
  );
}

const lossOf = ({ state }: NdiReceiverStatus, seconds: number) =>
  state === 'non-video' ? 'This source sends no picture.' : `No picture for ${seconds} s. Trying again.`;
