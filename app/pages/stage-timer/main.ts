/*
 * Draws a stage display: a countdown with its bar, what is on air and next, and a message. Each
 * update from the server replaces told, and everything is drawn from that; between updates
 * showTime sets its own next run, while the browser moves the bar. Two clocks are at work: the
 * display's own for what is left of the count, and dayClock for the time of day. A message is
 * measured again whenever its text, its place or the fonts change.
 */
import '../shared/tokens.css';
import '../shared/display.css';
import './stage-timer.css';
import {
  arrangementFrom,
  leftAt,
  onTheSameCount,
  phaseOf,
  type StageState,
  type StageTimerLayout,
  stageStateFrom,
  type Told,
} from '../../shared/stage.ts';
import { openDisplay, watchContact } from '../shared/display.ts';
import { ServerClock } from '../shared/ServerClock.ts';
import { clock, timeOfDay } from '../shared/time.ts';

/** A countdown that nobody ended gives way to the time of day, once nobody is there to end it. */
const FORGOTTEN_S = 600;

const element = (id: string) => document.getElementById(id)!;
const [stage, contact, message] = [element('stage'), element('contact'), element('message')];
const words = message.firstElementChild as HTMLElement;
const display = openDisplay(() => {
  showTime();
  if (told) drainBar(told);
});
const dayClock = new ServerClock();
let told: (StageState & Told) | null = null;
let ticking: ReturnType<typeof setTimeout>;

display.follow('stage-timer:update', stageStateFrom, (state) => {
  told = onTheSameCount(told, state);
  if (state.arrangement) arrange(state.arrangement);
  write(element('on-air'), state.onAir);
  write(element('next'), state.next);
  showMessage(state.message);
  showTime();
  drainBar(told);
});
// Here told is this event's payload and hides the page's variable of that name, which stays as it
// is.
display.socket.on('stage-timer:layout', (told) => arrange(arrangementFrom(told)));

function write(target: HTMLElement, text = ''): void {
  if (target.textContent !== text) target.textContent = text;
}

// ---- the time

function showTime(): void {
  const now = dayClock.now();
  const left = told ? leftAt(told, display.clock.now()) : 0;
  // Both must hold: more than ten minutes over, and a text in the contact element. With no text
  // there, an overrun goes on counting however long it gets.
  const forgotten = left < -FORGOTTEN_S && contact.textContent;
  const phase = told && !forgotten ? phaseOf(told.timer, left) : 'clock';
  const day = new Date(now).toLocaleTimeString('en-GB');
  // An overrun counts up, so it is rounded down first: 65.4 seconds over reads +1:05, where clock
  // alone would round up to +1:06.
  const time = phase === 'clock' ? day : phase === 'over' ? `+${clock(Math.floor(-left))}` : clock(left);
  stage.dataset.phase = phase;
  // Rough width of the time in ems, for the stylesheet: a colon counts 0.3, any other sign 0.58,
  // so 1:05 gives 2.04.
  stage.style.setProperty('--wide', String([...time].reduce((sum, sign) => sum + (sign === ':' ? 0.3 : 0.58), 0)));
  write(element('left'), time);
  const isPaused = phase === 'paused' || (phase === 'over' && !told?.timer.running);
  const ends = phase === 'running' || phase === 'warn' ? `Ends ${timeOfDay(now + left * 1000)}` : '';
  write(element('word'), isPaused ? 'Paused' : '');
  write(element('day'), phase === 'clock' ? '' : day);
  write(element('ends'), isPaused ? 'Paused' : ends);
  clearTimeout(ticking);
  // Wakes for whichever changes first. With 12.25 s left that is in 250 ms, unless the time of day
  // turns sooner; it is negated because it runs up and untilNext expects a time running down.
  ticking = setTimeout(showTime, Math.min(untilNext(-now / 1000), told?.timer.running ? untilNext(left) : 1000));
}

/** Milliseconds until a time that runs down reaches its next whole second. */
const untilNext = (seconds: number) => Math.ceil((seconds - Math.floor(seconds)) * 1000) || 1000;

/** One animation to the end, which the browser moves by itself. */
function drainBar({ timer, generatedAt }: StageState & Told): void {
  const left = Math.max(0, leftAt({ timer, generatedAt } as StageState & Told, display.clock.now()));
  const bar = element('bar');
  // A finished animation still holds the bar at zero through its forwards fill and would hide the
  // transform set below.
  for (const animation of bar.getAnimations()) animation.cancel();
  // A timer without a length has an empty bar, and one with more left than its length a full one.
  const share = timer.length ? Math.min(1, left / timer.length) : 0;
  bar.style.transform = `scaleX(${share})`;
  if (timer.running && left) bar.animate({ transform: 'scaleX(0)' }, { duration: left * 1000, fill: 'forwards' });
}

// ---- the message, as large as its place allows

const SIZES = [150, 124, 104, 86, 72, 60, 50, 42, 36];

function showMessage(text = ''): void {
  stage.classList.toggle('told', text !== '');
  // It keeps its words while it leaves.
  if (text) write(words, text);
  fitMessage();
}

function fitMessage(): void {
  for (const size of SIZES) {
    words.style.fontSize = `${size}px`;
    // Sizes go from large to small, and the first that fits in height, with 32 pixels to spare,
    // and in width stays. If none does, the smallest remains.
    if (words.offsetHeight <= message.clientHeight - 32 && words.scrollWidth <= words.clientWidth) return;
  }
}

// ---- the layout

function arrange({ layout, sizing }: StageTimerLayout): void {
  stage.dataset.layout = layout;
  stage.style.setProperty('--share', String(sizing?.message ?? 0.3));
  fitMessage();
}

function fit(): void {
  stage.style.setProperty('--fit', String(Math.min(innerWidth / 1280, innerHeight / 720)));
}
addEventListener('resize', fit);
fit();
void document.fonts.ready.then(fitMessage);
watchContact(display, contact);
document.body.classList.toggle('ndi', display.ndi);
// Has to stand below the constants: showTime uses untilNext, which can't be read before its own
// line has run.
showTime();
void dayClock.look().then(() => dayClock.keepLooking());
