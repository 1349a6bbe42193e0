import {
  type Air,
  afterCommand,
  alsoOn,
  clipsIn,
  itemOf,
  type OnAir,
  type Output,
  playsIn,
  toldAtOf,
} from '../../../shared/air.ts';
import { clipsMeant } from '../../../shared/clipCommands.ts';
import { isStill, type NdiVideoCommand } from '../../../shared/media.ts';
import type { GraphicCommand } from '../../../shared/protocol.ts';

/** Clips in the picture of an output that aren't on air any more: each stays until one is seen that replaces it. */
export class StayingClips {
  private clips = new Map<string, OnAir>();
  /** Clips on air that aren't seen yet, and what leaves with their first picture. */
  private readonly coming = new Map<string, Set<string>>();

  constructor(private readonly output: Output) {}

  /** What a clip is told while this is on air. Gives stills that come no more: all else the engine calls off. */
  hear(command: GraphicCommand, air: Air): string[] {
    if (playsIn(command)) return this.play(itemOf(command), command.ndiVideo!, air);
    this.clips = new Map(afterCommand(this.clips, command, this.output, 0));
    return [];
  }

  private play(key: string, clip: NdiVideoCommand, air: Air): string[] {
    this.leave(key); // played again, it leaves the picture at once
    const there = clipsIn(air).filter(([other]) => other !== key && this.isOn(air.get(other)));
    const replaced = clipsMeant(clip, key, there);
    const unseen = replaced.filter((other) => this.coming.has(other));
    for (const other of replaced)
      if (!unseen.includes(other)) this.clips.set(other, { ...air.get(other)!, outputs: [this.output] });
    const taken = [key, ...unseen].flatMap((each) => [...(this.coming.get(each) ?? [])]);
    this.coming.set(key, new Set([...taken, ...clipsMeant(clip, key, clipsIn(this.clips))]));
    return unseen.filter((other) => isStill(air.get(other)!.command.ndiVideo!));
  }

  /** It is in the picture. Gives what leaves with that. */
  see(key: string): Air {
    const taken = this.coming.get(key);
    const below = new Map([...this.clips].filter(([other]) => taken?.has(other)));
    this.coming.delete(key);
    for (const other of below.keys()) this.leave(other);
    return below;
  }

  private leave(key: string): void {
    this.clips.delete(key);
    for (const taken of this.coming.values()) taken.delete(key);
  }

  /** The air with what is still in the picture because all that was to replace it has left unseen. */
  under(air: Air): Air {
    for (const key of this.coming.keys()) if (!this.isOn(air.get(key))) this.coming.delete(key);
    const leaving = new Set([...this.coming.values()].flatMap((taken) => [...taken]));
    const back = [...this.clips].filter(([key]) => !leaving.has(key));
    for (const [key] of back) this.clips.delete(key);
    return back.reduce((next, [key, item]) => putBack(next, key, item), air);
  }

  private isOn = (item: OnAir | undefined) => item?.outputs.includes(this.output) ?? false;
}

/** In its old place: what came later lies over it. */
function putBack(air: Air, key: string, item: OnAir): Air {
  const there = air.get(key);
  if (there) return new Map(air).set(key, { ...there, outputs: alsoOn(item.outputs, there) });
  const isLater = ([, other]: [string, OnAir]) => toldAtOf(other) > toldAtOf(item);
  const earlier = [...air].filter((other) => !isLater(other));
  return new Map([...earlier, [key, item], ...[...air].filter(isLater)]);
}
