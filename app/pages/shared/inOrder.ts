/** A road on which one task goes after another, in the order they came; none of them may throw. */
export function inOrder(): <Result>(task: () => Promise<Result>) => Promise<Result> {
  let last: Promise<unknown> = Promise.resolve();
  return (task) => {
    const done = last.then(task);
    last = done;
    return done;
  };
}
