import { resolve } from 'node:path';
import { pathToFileURL } from 'node:url';

/** One figure, beside what it is measured against in the same run. */
export interface Row {
  what: string;
  measured: string;
  baseline: string;
  target: string;
  reached: boolean;
}

/** What every other file of this folder exports. */
export interface Bench {
  name: string;
  /** The subjects are what the caller wants measured, for those that offer a choice. */
  run(subjects: string[]): Promise<Row[]>;
}

export function percentile(values: number[], share: number): number {
  const sorted = values.toSorted((a, b) => a - b);
  return sorted[Math.min(sorted.length - 1, Math.floor(sorted.length * share))] ?? Number.NaN;
}

async function report(file: string, subjects: string[]): Promise<void> {
  const bench = (await import(pathToFileURL(resolve(file)).href)) as Bench;
  console.log(`\n${bench.name}`);
  console.table(await bench.run(subjects));
  process.exit(0);
}

// Not awaited: the measured files import this one and would wait for its end.
if (process.argv[1] === import.meta.filename && process.argv[2]) void report(process.argv[2], process.argv.slice(3));
