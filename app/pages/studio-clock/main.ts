import '../shared/tokens.css';
import './studio-clock.css';
import { ServerClock } from '../shared/ServerClock.ts';
import { sleep } from '../shared/sleep.ts';

/** The first answers may all have been held up on their way. */
const LOOK_AGAIN_MS = 4000;
/** The clock of a cheap display drifts by some seconds a day. */
const LONGEST_PAUSE_MS = 60_000;
const DATE = new Intl.DateTimeFormat('en-GB', { weekday: 'long', day: 'numeric', month: 'long', year: 'numeric' });

const [time, date] = ['time', 'date'].map((id) => document.getElementById(id)!) as [HTMLElement, HTMLElement];
const clock = new ServerClock();

function tick(): void {
  const now = new Date(clock.now());
  time.textContent = now.toLocaleTimeString('en-GB');
  date.textContent = DATE.format(now);
  setTimeout(tick, 1000 - now.getMilliseconds());
}

async function keepLooking(pause = LOOK_AGAIN_MS): Promise<void> {
  await clock.lookCloser();
  await sleep(pause);
  await clock.look();
  return keepLooking(Math.min(2 * pause, LONGEST_PAUSE_MS));
}

// Until the server has told it, this computer's own time could be anything.
await clock.look();
tick();
void keepLooking();
