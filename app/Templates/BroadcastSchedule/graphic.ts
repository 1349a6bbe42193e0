import { after, discard } from '../../graphics/endless.ts';
import { fitText } from '../../graphics/fitText.ts';
import { Graphic } from '../../graphics/Graphic.ts';
import { announce, enter, exchange, glide, leave } from '../../graphics/motion.ts';
import { secondsOfDay } from '../../graphics/timeOfDay.ts';
import manifest from './Broadcast Schedule.ograf.json';
import styles from './graphic.css?inline';
import { type Programme, readProgrammes, whatIsOn } from './schedule.ts';

/** What is on now, and so many that follow. */
const SHOWN = 7;
/** How long each waits for the one before, in milliseconds. */
const FOLLOWS = 70;
/** A plate for each programme; only the one that is on has a key. */
export default class BroadcastSchedule extends Graphic {
  private change?: Animation;

  constructor() {
    super(
      manifest,
      styles,
      `<div class="stand">
        <div class="plate title">
          <div class="key"><i class="spark"></i></div>
          <span class="move" data-field="f0" data-fit="1100"></span>
        </div>
        <div class="programmes" data-run="f1"></div>
      </div>`,
    );
  }

  protected override run(isNew: (field: string) => boolean, live: boolean) {
    if (isNew('f1') || isNew('f2')) this.showWhatIsOn(live);
  }

  private showWhatIsOn(live: boolean) {
    const programmes = readProgrammes(this.text('f1'));
    const now = secondsOfDay(this.zone('f2'));
    const { current, left } = whatIsOn(programmes, now);
    const from = Math.max(0, current);
    const list = this.find('.programmes');
    arrange(list, programmes.slice(from, from + SHOWN), current, live);
    this.change?.cancel();
    // Every full hour the clock is looked at again: it may have been put right, or on to summer time.
    this.change = after(list, Math.min(left, 3600 - (now % 3600)), () => this.showWhatIsOn(true));
  }
}

/** Gives each programme its plate. On air the plate of what is over leaves, and the others move up. */
function arrange(list: HTMLElement, programmes: Programme[], current: number, live: boolean) {
  const plates = [...list.querySelectorAll<HTMLElement>('.plate:not(.over)')];
  const put = () => {
    for (const plate of plates) if (!programmes.some((programme) => isOf(plate, programme.place))) remove(plate, live);
    for (const [i, programme] of programmes.entries()) {
      const plate = plates.find((plate) => isOf(plate, programme.place));
      if (plate) change(plate, programme, live);
      else add(list, programme, i, live);
    }
  };
  if (live) glide(plates, put);
  else put();
  for (const plate of list.querySelectorAll<HTMLElement>('.plate:not(.over)'))
    markNow(plate, isOf(plate, current), live);
}

const isOf = (plate: HTMLElement, place: number) => plate.style.order === String(place);

function add(list: HTMLElement, programme: Programme, i: number, live: boolean) {
  const plate = list.appendChild(document.createElement('div'));
  plate.className = 'plate';
  plate.style.order = String(programme.place);
  plate.dataset.after = String(100 + i * FOLLOWS);
  plate.innerHTML = `<div class="key"><span class="time upright"></span><i class="spark"></i></div>
    <span class="name move" data-fit="900"></span>`;
  write(plate, programme);
  if (live) enter(plate);
}

function change(plate: HTMLElement, programme: Programme, live: boolean) {
  const { time, name } = plate.dataset;
  if (time === programme.time && name === programme.name) return;
  if (live) exchange(plate.querySelector('.name')!, () => write(plate, programme));
  else write(plate, programme);
}

function write(plate: HTMLElement, { time, name }: Programme) {
  Object.assign(plate.dataset, { time, name });
  plate.querySelector('.time')!.textContent = time;
  fitText(plate.querySelector('.name')!, name);
}

/** It keeps its place while it leaves, and the others take it. */
function remove(plate: HTMLElement, live: boolean) {
  if (!live) {
    discard(plate);
    return;
  }
  plate.style.top = `${plate.offsetTop}px`;
  plate.classList.add('over');
  leave(plate, new Map())[0]!.onfinish = () => discard(plate);
}

function markNow(plate: HTMLElement, isNow: boolean, live: boolean) {
  if (plate.classList.contains('now') === isNow) return;
  plate.classList.toggle('now', isNow);
  if (!live) return;
  announce(plate);
  plate.querySelector('.key')!.animate([{ background: 'transparent', offset: 0 }], 500);
}
