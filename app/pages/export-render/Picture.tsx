/*
 * Plays the graphic in a render page inside a frame, and draws the course of the film below it.
 * Each change of the command plays the entrance again.
 */
import { useEffect, useRef } from 'react';
import { isFilmedWhole } from '../../shared/exports.ts';
import type { GraphicCommand } from '../../shared/protocol.ts';
import { desk } from '../controller/state/desk.ts';
import { RenderFrame, type RenderPage } from '../shared/parts/RenderFrame.tsx';
import { commandOf, type Graphic, holdOf, secondsText, type Wishes } from './film.ts';
import { news } from './live.ts';

interface Props {
  graphic: Graphic;
  wishes: Wishes;
}

/** The graphic as it will stand in the film, and under it how the film goes. */
export const Picture = ({ graphic, wishes }: Props) => (
  <section className="picture" aria-label="Picture">
    <div className="mon">
      <Played graphic={graphic} />
    </div>
    <Course graphic={graphic} wishes={wishes} />
  </section>
);

function Played({ graphic }: { graphic: Graphic }) {
  const frame = useRef<HTMLIFrameElement>(null);
  const scene = desk.use((state) => state);
  const { palette } = news.use((state) => state);
  // As text it is compared by content, so a desk change that leaves the command as it was doesn't
  // restart the animation.
  const command = JSON.stringify(commandOf(graphic, scene, palette));
  useEffect(() => {
    const iframe = frame.current!;
    const play = () => {
      const page = iframe.contentWindow as RenderPage | null;
      page?.__torvaHandleUpdate?.({ ...(JSON.parse(command) as GraphicCommand), animation: 'animate-in' });
    };
    // Both ways are needed: a frame that has loaded fires no further load event, and one that
    // hasn't lacks the handler, so this call does nothing.
    play();
    iframe.addEventListener('load', play);
    return () => iframe.removeEventListener('load', play);
  }, [command]);
  return <RenderFrame frame={frame} title="The graphic" src="/1?headless=1" />;
}

function Course({ graphic, wishes }: Props) {
  const hold = holdOf(graphic, wishes);
  if (isFilmedWhole(graphic.row.template)) {
    return (
      <div className="course">
        <span className="hold">One turn</span>
      </div>
    );
  }
  // The hold's share is kept between 2 and 9, so the other parts stay readable: half a second
  // counts as 2, five as 5, a minute as 9.
  return (
    <div className="course">
      <span>empty</span>
      <span style={{ flexGrow: 1.8 }}>In</span>
      <span className="hold" style={{ flexGrow: Math.min(9, Math.max(2, hold)) }}>
        Hold {secondsText(hold)}
      </span>
      <span style={{ flexGrow: 1.5 }}>Out</span>
      <span>empty</span>
    </div>
  );
}
