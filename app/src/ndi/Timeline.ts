import { clockNow } from './clock.ts';

/** Of what the sound missed while the computer stood still it makes up for so much; the rest is left out. */
export const MOST_MADE_UP_MS = 4000;

const timecodeNow = () => BigInt(Date.now()) * 10_000n;

/** How far picture and sound of an output have come, in samples at 48 kHz. Both count from its start. */
export class Timeline {
  picture = 0n;
  sound = 0n;
  /** When the next block of sound is due. */
  nextBlockAt?: number;
  private begunAt = timecodeNow();

  restart(): void {
    this.begunAt = timecodeNow();
    this.picture = 0n;
    this.sound = 0n;
    this.nextBlockAt = undefined;
  }

  movePicture(samples: bigint): void {
    this.picture += samples;
  }

  moveSound(samples: number): void {
    this.sound += BigInt(samples);
  }

  expectBlock(at: number): void {
    this.nextBlockAt = at;
  }

  /** After a stall the picture joins the sound again, never the other way round. */
  joinSound(due: number, tolerated: bigint): void {
    const sound = this.soundAt(due);
    if (sound - this.picture > tolerated) this.picture = sound;
  }

  /** Which sample belongs to a moment of the engine's clock. Blocks are made ahead, so the sound's place alone doesn't say. */
  soundAt(moment: number): bigint {
    const ahead = Math.min(MOST_MADE_UP_MS, moment - (this.nextBlockAt ?? clockNow()));
    return this.sound + BigInt(Math.round(ahead * 48));
  }

  /** 100 ns since the epoch, as receivers are told it. */
  timecodeAt(samples: bigint): bigint {
    return this.begunAt + (samples * 10_000_000n) / 48_000n;
  }
}
