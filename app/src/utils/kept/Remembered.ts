/** Keeps what took long to make for a while. Who asks while it is being made gets the same. */
export class Remembered<Value> {
  private readonly known = new Map<string, { value: Promise<Value>; expires: number }>();

  constructor(private readonly limits: { ageMs: number; items: number }) {}

  get(key: string, make: () => Promise<Value>): Promise<Value> {
    const found = this.known.get(key);
    if (found && found.expires > performance.now()) return found.value;
    const value = make();
    // While the work is pending the entry can't expire, however long it takes; its age counts only
    // from the moment it succeeds.
    const entry = { value, expires: Number.POSITIVE_INFINITY };
    // Setting an existing key would keep its old place, and the first key is the one dropped when
    // there are too many.
    this.known.delete(key);
    this.known.set(key, entry);
    value.then(
      () => {
        entry.expires = performance.now() + this.limits.ageMs;
      },
      () => {
        // After `forget`, a newer attempt may stand under this key, which a late failure must
        // leave alone.
        if (this.known.get(key) === entry) this.known.delete(key);
      },
    );
    if (this.known.size > this.limits.items) this.known.delete(this.known.keys().next().value!);
    return value;
  }

  forget(prefix: string): void {
    for (const key of this.known.keys()) if (key.startsWith(prefix)) this.known.delete(key);
  }
}
