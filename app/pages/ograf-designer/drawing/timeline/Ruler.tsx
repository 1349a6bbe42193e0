/*
 * Shows the three parts of the timeline with their lengths, the ticks in seconds, and the gaps
 * that change a part's length. Pressing or dragging on the ruler moves the current time, while the
 * part buttons and gaps stop the press from reaching it. Pointer positions become times through
 * the shared scale, and changed durations go back into the document, from which the next scale is
 * made.
 */
import type { PointerEvent } from 'react';
import { SEGMENTS, totalOf } from '../../../../shared/designer/document.ts';
import { withDurations } from '../../../../shared/designer/durations.ts';
import { board, change, goTo, partAt, placeOfPart } from '../state/board.ts';
import type { TimeScale } from './scale.ts';

const NAMES = { start: 'Start', hold: 'Hold', end: 'End' } as const;
const STEPS = [100, 200, 500, 1000, 2000, 5000, 10_000, 30_000, 60_000, 300_000];
/**
 * No part can be dragged shorter than this many milliseconds.
 */
const SHORTEST = 40;

export const secondsOf = (time: number) => (time / 1000).toFixed(2);

/** Start, Hold and End as places to go to, and the seconds below them. */
export function Ruler({ scale }: { scale: TimeScale }) {
  const { document, time } = board.use((state) => state);
  const { durations } = document;
  const { start, hold } = durations;
  const { xOf, timeAt } = scale;
  // The edges of the three parts in time: part i runs from bounds[i] to bounds[i + 1].
  const bounds = [0, start, start + hold, totalOf(durations)];
  const part = partAt(time, durations);
  const scrub = (event: PointerEvent<HTMLElement>) => {
    // This also handles plain moves, so without capture merely hovering over the ruler would
    // change the time.
    if (!event.currentTarget.hasPointerCapture(event.pointerId)) return;
    const corner = event.currentTarget.getBoundingClientRect();
    goTo(Math.round(timeAt(event.clientX - corner.left) / 10) * 10);
  };
  return (
    <div
      className="ruler"
      onPointerDown={(event) => {
        event.currentTarget.setPointerCapture(event.pointerId);
        scrub(event);
      }}
      onPointerMove={scrub}
    >
      {SEGMENTS.map((name, i) => {
        // Neighbouring parts each give up 2 pixels at their common edge; the outer ends keep their
        // place.
        const [left, right] = [xOf(bounds[i]!) + (i ? 2 : 0), xOf(bounds[i + 1]!) - (i < 2 ? 2 : 0)];
        const width = Math.max(0, right - left);
        return (
          <button
            type="button"
            key={name}
            className="part"
            aria-pressed={name === part}
            aria-label={`${NAMES[name]} ${secondsOf(durations[name])} s`}
            style={{ left, width }}
            onPointerDown={(event) => event.stopPropagation()}
            onClick={() => goTo(placeOfPart(name, durations))}
          >
            {width > 40 && `${NAMES[name]} `}
            {width > 90 && <small>{secondsOf(durations[name])} s</small>}
          </button>
        );
      })}
      <Gap scale={scale} part="start" />
      <Gap scale={scale} part="hold" />
      <Ticks scale={scale} />
      {scale.folded > 0 && (
        <span className="waits" style={{ left: xOf(start), width: scale.folded }}>
          stands still
        </span>
      )}
    </div>
  );
}

/** The gap behind a part: dragged, it makes the part longer or shorter. */
function Gap({ scale, part }: { scale: TimeScale; part: 'start' | 'hold' }) {
  const { durations } = board.use((state) => state.document);
  const at = part === 'start' ? durations.start : durations.start + durations.hold;
  const isFolded = part === 'hold' && scale.folded > 0;
  const drag = (event: PointerEvent<HTMLElement>) => {
    event.stopPropagation();
    const [gap, from] = [event.currentTarget, event.clientX];
    // Behind a folded hold lies the outro, which is as long as it is wide.
    const length = isFolded ? durations.end : durations[part];
    const other = isFolded ? 'end' : part;
    gap.setPointerCapture(event.pointerId);
    gap.onpointermove = ({ clientX }) => {
      // Length and pointer position are those of the press, so each move is measured from there
      // and rounding does not add up. At 200 pixels a second, 40 pixels to the right make a part
      // 200 ms longer. Behind a folded hold the sign turns: an outro of 800 ms becomes 600.
      const by = ((clientX - from) / scale.perSecond) * 1000 * (isFolded ? -1 : 1);
      const next = Math.max(SHORTEST, Math.round((length + by) / 10) * 10);
      change((document) => withDurations(document, { ...document.durations, [other]: next }), `length of ${other}`);
    };
    gap.onlostpointercapture = () => {
      gap.onpointermove = null;
    };
  };
  return <i className="gap" style={{ left: scale.xOf(at) }} onPointerDown={drag} />;
}

function Ticks({ scale }: { scale: TimeScale }) {
  const { document, time } = board.use((state) => state);
  const { start, hold } = document.durations;
  const total = totalOf(document.durations);
  // Picks the first step that leaves at least 44 pixels between long ticks. At 100 pixels a second
  // that is 500 ms, with short ticks every 100 ms.
  const step = STEPS.find((each) => (each * scale.perSecond) / 1000 >= 44) ?? 600_000;
  const ticks: { at: number; isWhole: boolean }[] = [];
  for (let at = 0; at <= total; at += step / 5) {
    // A folded hold is not drawn to scale, so ticks strictly within it are left out; those on its
    // edges stay.
    const isInFold = scale.folded > 0 && at > start && at < start + hold;
    if (!isInFold) ticks.push({ at, isWhole: at % step === 0 || at === start + hold });
  }
  // Numbers closer than 28 pixels to the current time give way to the playhead.
  const isFree = (at: number) => Math.abs(scale.xOf(at) - scale.xOf(time)) > 28;
  return ticks.map(({ at, isWhole }) => (
    <i key={at} className={isWhole ? 'tick long' : 'tick'} style={{ left: scale.xOf(at) }}>
      {isWhole && isFree(at) && <span>{(at / 1000).toFixed(step < 1000 ? 1 : 0)}</span>}
    </i>
  ));
}
