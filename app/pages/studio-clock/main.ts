import '../shared/tokens.css';
import './studio-clock.css';
import { ServerClock } from '../shared/ServerClock.ts';

const DATE = new Intl.DateTimeFormat('en-GB', { weekday: 'long', day: 'numeric', month: 'long', year: 'numeric' });

const [time, date] = ['time', 'date'].map((id) => document.getElementById(id)!) as [HTMLElement, HTMLElement];
const clock = new ServerClock();

function tick(): void {
  const now = new Date(clock.now());
  time.textContent = now.toLocaleTimeString('en-GB');
  date.textContent = DATE.format(now);
  setTimeout(tick, 1000 - now.getMilliseconds());
}

// Until the server has told it, this computer's own time could be anything.
await clock.look();
tick();
void clock.keepLooking();
