/** Holds so many entries, or so much as they weigh together; with more, what was set longest ago goes. */
export class LatestMap<Key, Value> extends Map<Key, Value> {
  private weight = 0;

  constructor(
    private readonly most: number,
    private readonly weigh: (value: Value) => number = () => 1,
  ) {
    super();
  }

  override set(key: Key, value: Value): this {
    this.delete(key);
    super.set(key, value);
    this.weight += this.weigh(value);
    while (this.weight > this.most && this.size > 1) this.delete(this.keys().next().value!);
    return this;
  }

  override delete(key: Key): boolean {
    const value = this.get(key);
    if (!super.delete(key)) return false;
    this.weight -= this.weigh(value!);
    return true;
  }

  override clear(): void {
    super.clear();
    this.weight = 0;
  }
}
