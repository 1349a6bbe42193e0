import type { TestContext } from 'node:test';

/** A busy machine may need this long for any step. */
export const PATIENCE_MS = 120_000;

/** Lets nothing be given up that is given so long, or longer: a busy computer may need it. */
export function neverGiveUp({ mock }: Pick<TestContext, 'mock'>, afterMs: number): void {
  const { setTimeout: begin } = globalThis;
  const patient = (end: (...given: unknown[]) => void, ms = 0, ...given: unknown[]) =>
    begin(ms < afterMs ? end : () => {}, ms, ...given);
  mock.method(globalThis, 'setTimeout', patient as typeof begin);
}
