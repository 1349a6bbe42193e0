/** A road on which one task goes after another, in the order they came; none of them may throw. */
export function inOrder(): (task: () => Promise<unknown>) => Promise<unknown> {
  let last: Promise<unknown> = Promise.resolve();
  return (task) => {
    last = last.then(task);
    return last;
  };
}
