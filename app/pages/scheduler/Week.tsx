/*
 * Draws the days as columns of 24 hours, with bookings placed by minutes as percentages of a day.
 * For each day piecesOf cuts the blocks to that day and gives overlapping ones their lanes, which
 * Booking turns into position and width. A click on a booking opens its whole block, and a click
 * on bare ground reports the day and half-hour to book. Nothing is stored here.
 */
import { type CSSProperties, type MouseEvent, useEffect, useRef } from 'react';
import { formatDateKeyFromDate } from '../../shared/calendarDays.ts';
import { useNow } from '../shared/now.ts';
import { type Block, DAY, dayInWords, type Piece, piecesOf, STATUS_NAMES, timeOf } from './model.ts';

interface Props {
  days: string[];
  blocks: Block[];
  selected: number | null;
  open: (block: Block) => void;
  /** An empty half-hour was chosen. */
  book: (dateKey: string, minutes: number) => void;
}

const HOURS = Array.from({ length: 24 }, (_, hour) => hour);

export function Week({ days, blocks, selected, open, book }: Props) {
  // The scroll happens once, on mounting, so turning to another week keeps the height somebody
  // scrolled to.
  const scroller = useRef<HTMLDivElement>(null);
  // A day is planned around its working hours.
  useEffect(() => {
    // Seven of 24 parts down brings about 07:00 to the top.
    scroller.current?.scrollTo({ top: scroller.current.scrollHeight * (7 / 24) });
  }, []);

  const click = (event: MouseEvent<HTMLElement>, day: string) => {
    // Clicks on a booking bubble up to its day; without this they would open it and book a new one
    // as well.
    if (event.target !== event.currentTarget) return;
    const { top, height } = event.currentTarget.getBoundingClientRect();
    // The rectangle is measured in the window like clientY, so scrolling is already accounted for.
    // In a day 960 pixels high, 410 below its top is 20.5 half-hours, rounded down to 20: minute
    // 600, or 10:00.
    book(day, Math.floor(((event.clientY - top) / height) * 48) * 30);
  };

  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: it is scrolled by keys, too
    <section className="week" aria-label="Week" tabIndex={0} ref={scroller}>
      <div className="heads">
        <span />
        {days.map((day) => (
          <Head key={day} day={day} />
        ))}
      </div>
      <div className="days">
        <ol className="hours">
          {HOURS.map((hour) => (
            <li key={hour}>{timeOf(hour * 60)}</li>
          ))}
        </ol>
        {days.map((day) => (
          // biome-ignore lint/a11y/noStaticElementInteractions: "New booking" does the same from the keyboard
          // biome-ignore lint/a11y/useKeyWithClickEvents: see above
          <div key={day} className="day" onClick={(event) => click(event, day)}>
            {piecesOf(blocks, day).map((piece) => (
              <Booking
                key={piece.block.id}
                piece={piece}
                day={day}
                selected={selected === piece.block.id}
                open={() => open(piece.block)}
              />
            ))}
            <NowLine day={day} />
          </div>
        ))}
      </div>
    </section>
  );
}

/**
 * The year is added only when it isn't the current one.
 */
function Head({ day }: { day: string }) {
  const { weekday, date } = dayInWords(day);
  const today = formatDateKeyFromDate(new Date());
  const [year] = day.split('-');
  return (
    <span className={day === today ? 'today' : ''}>
      {weekday} <b>{date}</b> {!today.startsWith(year!) && year}
    </span>
  );
}

/**
 * Minute 360 of 1440 becomes 25%, whatever height the column has.
 */
const share = (minutes: number) => `${(100 * minutes) / DAY}%`;

interface BookingProps {
  piece: Piece;
  day: string;
  selected: boolean;
  open: () => void;
}

/**
 * Lane 1 of 2 starts at 50% and is 50% wide. The times are those of the piece, not of the block:
 * 23:00 to 01:00 reads 23:00–00:00 on its first day and 00:00–01:00 on the next.
 */
function Booking({ piece, day, selected, open }: BookingProps) {
  const { block, from, to, lane, lanes } = piece;
  const style = {
    top: share(from),
    height: share(to - from),
    left: `${(100 * lane) / lanes}%`,
    width: `${100 / lanes}%`,
    '--mark': block.color || 'var(--accent)',
  } as CSSProperties;
  const { weekday, date } = dayInWords(day);
  // A new booking has no status worth saying, so the word is left out.
  const status = block.eventStatus === 'new' ? '' : STATUS_NAMES[block.eventStatus];
  return (
    <button
      type="button"
      data-booking={block.id}
      className={`booking ${block.eventStatus} ${selected ? 'sel' : ''}`}
      style={style}
      onClick={open}
    >
      <b dir="auto">{block.name || 'Untitled'}</b>
      <small>
        {timeOf(from)}–{timeOf(to)}
        {block.loop && ' · for a loop'}
      </small>
      <span className="said">{[weekday, date, status].join(' ')}</span>
    </button>
  );
}

/**
 * Drawn in today's column only, by the local clock. The hook comes before the return, so it runs
 * in the other columns, too.
 */
function NowLine({ day }: { day: string }) {
  const now = new Date(useNow());
  if (day !== formatDateKeyFromDate(now)) return null;
  return <i className="now" style={{ top: share(now.getHours() * 60 + now.getMinutes()) }} />;
}
