import type { Passage, Steering } from '../../shared/stage.ts';
import { gather } from '../shared/gather.ts';
import { randomId } from '../shared/randomId.ts';
import type { ServerClock } from '../shared/ServerClock.ts';
import './prompter.css';

/** Every prompter lays its text out on this width, so that all of them break the lines alike. */
const WIDTH = 1280;
/** At speed 50 and the size of 64: about 150 words a minute. */
const CALM_PACE = 36;
/** How often a page that steers tells the others. */
const TELL_MS = 50;
/** News that is older than the own steering is left out for as long as that may be under way. */
const UNDER_WAY_MS = 1000;
const GLIDE_MS = 220;

const START: Steering = {
  sourceId: '',
  ownerId: '',
  rowId: '',
  scrollRatio: 0,
  fontSize: 64,
  speed: 50,
  running: false,
};

const MOVES = { fontSize: [24, 180], speed: [0, 100] } as const;

interface Line {
  rowId: string;
  top: number;
  height: number;
}

/** The text and its place, the same on every prompter of a studio or a team; each can steer all of them. */
export class Prompter {
  private readonly box = document.createElement('div');
  private readonly script = document.createElement('div');
  private readonly ownerId = randomId();
  private passages: Passage[] = [];
  /** Where each passage stands; empty while the page isn't laid out. */
  private lines: Line[] = [];
  private steering = START;
  /** When it was said, and since when the text goes on from its place; by the server's clock. */
  private saidAt = 0;
  private since = 0;
  private travel?: Animation;
  private steps = 0;
  private toldAt = 0;
  /** It has heard where the others are. What was done here before that counts less than what they say first. */
  isAware = false;

  constructor(
    private readonly holder: HTMLElement,
    private readonly clock: ServerClock,
    private readonly tell: (steering: Steering) => void,
    /** What is done while nobody hears it isn't told later either: the others are elsewhere by then. */
    private readonly isHeard = () => true,
  ) {
    this.box.className = 'prompter';
    this.script.className = 'script';
    this.box.append(this.script);
    holder.append(this.box);
    const watch = new ResizeObserver(() => this.layOut());
    watch.observe(holder);
    watch.observe(this.script);
  }

  get state(): Steering {
    return this.steering;
  }

  show(passages: Passage[]): void {
    if (JSON.stringify(passages) === JSON.stringify(this.passages)) return;
    this.passages = passages;
    this.layOut(() => this.write(passages));
    // A page that comes later can't know how much of the old text had passed.
    if (this.steering.running && this.steering.ownerId === this.ownerId) this.steer({});
  }

  /** Once the clock is known better, the text has to be where it should be by now. */
  catchUp(): void {
    this.travelOn(true);
  }

  /** What another page said, or the own word coming back. */
  follow(steering: Steering, at: number): void {
    const wasAware = this.isAware;
    this.isAware = true;
    if (steering.sourceId === this.steering.sourceId) {
      this.toldAt = 0;
      return;
    }
    if (wasAware && (Date.now() - this.toldAt < UNDER_WAY_MS || at < this.saidAt)) return;
    this.take(steering, at);
  }

  run(running = !this.steering.running): void {
    this.steer({ running });
  }

  /** Pixels on the prompter's own width; below 0 goes back. */
  moveBy(distance: number): void {
    const to = Math.min(this.end, Math.max(0, this.position() + distance));
    this.steer(this.placeAt(to));
  }

  jumpTo(rowId: string): void {
    this.steer({ rowId, scrollRatio: 0 });
  }

  jumpBy(passages: -1 | 1): void {
    const at = this.lines.findIndex(({ rowId }) => rowId === this.placeAt(this.position()).rowId);
    const target = this.lines[Math.max(0, at + passages)];
    if (target) this.jumpTo(target.rowId);
  }

  change(what: 'speed' | 'fontSize', by: number): void {
    const [least, most] = MOVES[what];
    this.steer({ [what]: Math.min(most, Math.max(least, this.steering[what] + by)) });
  }

  private steer(change: Partial<Steering>): void {
    const sourceId = `${this.ownerId}.${++this.steps}`;
    const here = this.placeAt(this.position());
    this.take({ ...this.steering, ...here, ...change, sourceId, ownerId: this.ownerId }, this.clock.now());
    this.toldAt = Date.now();
    if (this.isHeard()) this.tellSoon();
  }

  /** Told as it is then: what has passed while it waited is in it. */
  private readonly tellSoon = gather(() => {
    if (!this.isHeard()) return;
    this.toldAt = Date.now();
    this.tell({ ...this.steering, ...this.placeAt(this.position()) });
  }, TELL_MS);

  private take(steering: Steering, at: number): void {
    const resized = steering.fontSize !== this.steering.fontSize;
    this.steering = steering;
    this.saidAt = at;
    this.since = at;
    if (!resized) this.travelOn(true);
    else {
      this.box.style.setProperty('--size', `${steering.fontSize}px`);
      this.measure();
      this.travelOn(false);
    }
  }

  /** Touches only what is new: the text may be running, and long. */
  private write(passages: Passage[]): void {
    const written = new Map([...this.script.children].map((section) => [section.getAttribute('data-text'), section]));
    const sections = passages.map((passage) => written.get(JSON.stringify(passage)) ?? sectionOf(passage));
    for (const section of written.values()) if (!sections.includes(section)) section.remove();
    sections.forEach((section, at) => {
      const here = this.script.children[at];
      if (here !== section) this.script.insertBefore(section, here ?? null);
    });
  }

  // ---- the layout, which only changes when the text, its size or the window does

  private layOut(change?: () => void): void {
    const here = this.placeAt(this.position());
    const before = this.lines.map(({ rowId }) => rowId);
    change?.();
    this.box.style.setProperty('--fit', String(this.holder.clientWidth / WIDTH));
    this.measure();
    if (before.length && this.lines.length) {
      const follower = before.slice(before.indexOf(here.rowId)).find((rowId) => this.has(rowId));
      const place = this.has(here.rowId) ? here : { rowId: follower ?? '', scrollRatio: 0 };
      this.steering = { ...this.steering, ...place };
      this.since = this.clock.now();
    }
    this.travelOn(false);
  }

  private measure(): void {
    const sections = this.holder.clientWidth ? ([...this.script.children] as HTMLElement[]) : [];
    this.lines = sections.map((section) => ({
      rowId: section.dataset.row!,
      top: section.offsetTop,
      height: section.offsetHeight,
    }));
  }

  private has(rowId: string): boolean {
    return this.lines.some((line) => line.rowId === rowId);
  }

  private get end(): number {
    const last = this.lines.at(-1);
    return last ? last.top + last.height : 0;
  }

  private placeAt(position: number): Pick<Steering, 'rowId' | 'scrollRatio'> {
    const line = this.lines.findLast(({ top }) => top <= position) ?? this.lines[0];
    if (!line) return { rowId: this.steering.rowId, scrollRatio: this.steering.scrollRatio };
    return { rowId: line.rowId, scrollRatio: Math.min(1, (position - line.top) / line.height) };
  }

  /** Where the text is now, in pixels above the reading line. */
  private position(): number {
    const { rowId, scrollRatio, running } = this.steering;
    const line = this.lines.find((each) => each.rowId === rowId) ?? this.lines[0];
    const from = line ? line.top + scrollRatio * line.height : 0;
    const passed = running ? (this.pace * (this.clock.now() - this.since)) / 1000 : 0;
    return Math.min(this.end, from + Math.max(0, passed));
  }

  /** Pixels a second. Larger letters go faster, so that the words keep their pace. */
  private get pace(): number {
    const { speed, fontSize } = this.steering;
    return (CALM_PACE * speed * fontSize ** 2) / (50 * 64 ** 2);
  }

  // ---- the picture: one animation to the end, which the browser moves by itself

  private travelOn(glides: boolean): void {
    const before = this.shownPosition();
    const position = this.position();
    const way = this.end - position;
    const ms = this.steering.running && this.pace ? (way / this.pace) * 1000 : 0;
    this.travel?.cancel();
    this.travel = undefined;
    this.script.style.transform = `translateY(${-position}px)`;
    if (this.steering.running && this.lines.length && way <= 0) {
      this.arrive();
    } else if (ms) {
      this.travel = this.script.animate(
        { transform: `translateY(${-this.end}px)` },
        { duration: ms, fill: 'forwards' },
      );
      // By itself it counts from the last picture, which a busy page began long before: a stop would take the text back.
      this.travel.startTime = performance.now();
      this.travel.onfinish = () => this.arrive();
    }
    if (glides) this.glide(position - before);
  }

  /** A jump is made in sight, so that the eye can follow. */
  private glide(distance: number): void {
    const height = this.box.clientHeight;
    const from = Math.min(height, Math.max(-height, distance));
    for (const glide of this.script.getAnimations()) if (glide.id === 'glide') glide.cancel();
    if (Math.abs(from) < 0.5) return;
    const way = { translate: [`0 ${from}px`, '0 0'] };
    this.script.animate(way, { id: 'glide', duration: GLIDE_MS, easing: 'ease-out' });
  }

  private shownPosition(): number {
    const { transform, translate } = getComputedStyle(this.script);
    return -new DOMMatrix(transform).m42 - (Number.parseFloat(translate.split(' ')[1] ?? '') || 0);
  }

  private arrive(): void {
    if (this.steering.ownerId === this.ownerId) this.run(false);
  }
}

function sectionOf(passage: Passage): Element {
  const { rowId, title, text } = passage;
  const section = document.createElement('section');
  section.dataset.row = rowId;
  section.dataset.text = JSON.stringify(passage);
  const heading = document.createElement('h2');
  heading.textContent = title;
  const words = document.createElement('p');
  words.textContent = text;
  section.append(heading, words);
  return section;
}
