import type { TestContext } from 'node:test';

/** Time stands still until it is told to pass, at once. The clock that people set stays where it is. */
export function passingTime({ mock }: TestContext): (milliseconds: number) => void {
  let now = Math.ceil(performance.now());
  mock.method(performance, 'now', () => now);
  return (milliseconds) => {
    now += milliseconds;
  };
}
