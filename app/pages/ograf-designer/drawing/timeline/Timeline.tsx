/*
 * Puts the timeline together: clock, ruler, rows, fold and playhead all share one scale made from
 * the document and the measured width. The size comes from the section and its CSS variables, and
 * a new measurement renders everything with a new scale. The fold and the playhead are placed from
 * the section's left edge, so they add the width of the names column that the scale knows nothing
 * of.
 */
import { Play, Square } from 'lucide-react';
import { useLayoutEffect, useRef, useState } from 'react';
import { totalOf } from '../../../../shared/designer/document.ts';
import { board } from '../state/board.ts';
import { togglePlaying } from '../state/playing.ts';
import { Rows } from './Rows.tsx';
import { Ruler, secondsOf } from './Ruler.tsx';
import { createTimeScale } from './scale.ts';

/** How each layer comes in, stays and leaves. */
export function Timeline() {
  const document = board.use((state) => state.document);
  const section = useRef<HTMLElement>(null);
  // Stands in until the observer reports for the first time, which it does soon after observing
  // begins.
  const [size, setSize] = useState({ names: 236, lanes: 800, height: 26 });
  useLayoutEffect(() => {
    const measure = () => {
      const style = getComputedStyle(section.current!);
      // Both variables have to hold a plain length: parseFloat reads 26px as 26, but gives NaN for
      // a missing value or a calc expression.
      const [names, height] = ['--names', '--lane'].map((name) => Number.parseFloat(style.getPropertyValue(name)));
      setSize({ names: names!, height: height!, lanes: section.current!.clientWidth - names! });
    };
    const watch = new ResizeObserver(measure);
    watch.observe(section.current!);
    return () => watch.disconnect();
  }, []);
  const scale = createTimeScale(document, size.lanes);
  const { start } = document.durations;
  return (
    <section ref={section} className="timeline" aria-label="Timeline">
      <Clock />
      <Ruler scale={scale} />
      <Rows scale={scale} height={size.height} />
      {scale.folded > 0 && <i className="fold" style={{ left: size.names + scale.xOf(start), width: scale.folded }} />}
      <Playhead xOf={(time) => size.names + scale.xOf(time)} />
    </section>
  );
}

function Clock() {
  const { document, time, isPlaying } = board.use((state) => state);
  return (
    <div className="clock">
      <button type="button" aria-label={isPlaying ? 'Stop' : 'Play'} onClick={togglePlaying}>
        {isPlaying ? <Square /> : <Play />}
      </button>
      <kbd>Space</kbd>
      <b>{secondsOf(time)}</b>
      <small>of {secondsOf(totalOf(document.durations))} s</small>
    </div>
  );
}

/**
 * Reads the time itself, so that Timeline needs only the document.
 */
function Playhead({ xOf }: { xOf: (time: number) => number }) {
  const time = board.use((state) => state.time);
  return (
    <div className="playhead" style={{ left: xOf(time) }}>
      <b>{secondsOf(time)}</b>
    </div>
  );
}
