import type { TestContext } from 'node:test';

/** Gives what lets time pass at once. The clock that people set stays where it is. */
export function passingTime({ mock }: TestContext): (milliseconds: number) => void {
  const now = performance.now.bind(performance);
  let passed = 0;
  mock.method(performance, 'now', () => now() + passed);
  return (milliseconds) => {
    passed += milliseconds;
  };
}
