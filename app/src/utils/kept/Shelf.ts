/** Things in the order they came, in a limited room. */
export class Shelf<Thing> {
  private readonly sizes = new Map<Thing, number>();
  private taken = 0;

  constructor(private readonly room: number) {}

  put(thing: Thing, size: number): void {
    this.sizes.set(thing, size);
    this.taken += size;
  }

  remove(thing: Thing): void {
    this.taken -= this.sizes.get(thing) ?? 0;
    this.sizes.delete(thing);
  }

  /** The oldest, as long as there is more than the room holds. */
  surplus(): Thing | undefined {
    return this.taken > this.room ? this.sizes.keys().next().value : undefined;
  }
}
