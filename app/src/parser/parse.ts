import { ParserProcess } from './ParserProcess.ts';
import type { tasks } from './tasks.ts';

type Tasks = typeof tasks;
type Parse = <Name extends keyof Tasks>(
  task: Name,
  ...input: Parameters<Tasks[Name]>
) => Promise<Awaited<ReturnType<Tasks[Name]>>>;

function newParser(): Parse {
  const parser = new ParserProcess<Tasks>(new URL('./parser-process.ts', import.meta.url), 5000);
  return (task, ...input) => parser.parse(task, ...input);
}

/** Reads what devices, media servers and data sources answer, and graphics of other people. */
export const parse = newParser();

/** Reads packages on their way in. One can hold thousands of graphics, and nothing else waits for them. */
export const parseUpload = newParser();
