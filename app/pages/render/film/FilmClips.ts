import { sleep } from '../../shared/sleep.ts';
import type { GraphicWindow } from './FilmClock.ts';

const SEEK_MS = 2000;

/** The clips inside a graphic. In a film they stand at every picture, and their scripts find them playing. */
export class FilmClips {
  private readonly playing = new Set<HTMLMediaElement>();
  private isHeld = false;

  take(window: GraphicWindow): void {
    const clips = this;
    const { prototype } = window.HTMLMediaElement;
    const { play, pause } = prototype;
    prototype.play = async function () {
      if (!clips.isHeld) return play.call(this);
      clips.playing.add(this);
      for (const event of ['play', 'playing']) this.dispatchEvent(new window.Event(event));
    };
    prototype.pause = function () {
      clips.playing.delete(this);
      pause.call(this);
    };
  }

  hold(): void {
    this.isHeld = true;
  }

  /** Plays them on by so much, and gives how many there were. */
  async advance(ms: number, found: HTMLMediaElement[]): Promise<number> {
    for (const clip of found) if (!clip.paused) this.stopAtBeginning(clip);
    const playing = [...this.playing].filter(({ duration }) => duration > 0);
    await Promise.all(playing.map((clip) => this.playOn(clip, ms / 1000)));
    return playing.length;
  }

  /** One that the browser has started by itself. */
  private stopAtBeginning(clip: HTMLMediaElement): void {
    clip.pause();
    clip.currentTime = 0;
    this.playing.add(clip);
  }

  private async playOn(clip: HTMLMediaElement, seconds: number): Promise<void> {
    const time = clip.currentTime + seconds * clip.playbackRate;
    const isOver = time >= clip.duration && !clip.loop;
    await seek(clip, isOver ? clip.duration : time % clip.duration);
    if (!isOver) return;
    this.playing.delete(clip);
    clip.dispatchEvent(new Event('ended'));
  }
}

function seek(clip: HTMLMediaElement, time: number): Promise<unknown> {
  const there = new Promise((resolve) => clip.addEventListener('seeked', resolve, { once: true }));
  clip.currentTime = time;
  return Promise.race([there, sleep(SEEK_MS)]);
}
