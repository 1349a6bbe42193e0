import '../shared/tokens.css';
import './studio-clock.css';
import { ServerClock } from '../shared/ServerClock.ts';

/** The clock of a cheap display drifts by some seconds a day. */
const LOOK_AGAIN_MS = 60_000;
const DATE = new Intl.DateTimeFormat('en-GB', { weekday: 'long', day: 'numeric', month: 'long', year: 'numeric' });

const [time, date] = ['time', 'date'].map((id) => document.getElementById(id)!) as [HTMLElement, HTMLElement];
const clock = new ServerClock();

function tick(): void {
  const now = new Date(clock.now());
  time.textContent = now.toLocaleTimeString('en-GB');
  date.textContent = DATE.format(now);
  setTimeout(tick, 1000 - now.getMilliseconds());
}

async function keepLooking(): Promise<void> {
  await clock.lookCloser();
  await new Promise((done) => setTimeout(done, LOOK_AGAIN_MS));
  await clock.look();
  return keepLooking();
}

// Until the server has told it, this computer's own time could be anything.
await clock.look();
tick();
void keepLooking();
