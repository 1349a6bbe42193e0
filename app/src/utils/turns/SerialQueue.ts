/** Runs tasks of one key one after the other; different keys don't wait for each other. */
export class SerialQueue<Key = string> {
  private readonly tails = new Map<Key, Promise<unknown>>();

  run<Result>(key: Key, task: () => Result | Promise<Result>): Promise<Result> {
    const before = this.tails.get(key) ?? Promise.resolve();
    const result = before.then(task, task);
    this.tails.set(key, result);
    const forget = () => {
      if (this.tails.get(key) === result) this.tails.delete(key);
    };
    result.then(forget, forget);
    return result;
  }
}
