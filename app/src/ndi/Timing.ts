/** Something that takes its time again and again, in milliseconds: the newest, and the longest of each second. */
export class Timing {
  newest = 0;
  longest = 0;
  longestLastSecond = 0;

  take(milliseconds: number): void {
    this.newest = milliseconds;
    this.longest = Math.max(this.longest, milliseconds);
  }

  nextSecond(): void {
    this.longestLastSecond = this.longest;
    this.longest = 0;
  }
}
