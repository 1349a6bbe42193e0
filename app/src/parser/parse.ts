import { ParserProcess } from './ParserProcess.ts';
import type { tasks } from './tasks.ts';

type Tasks = typeof tasks;

const parser = new ParserProcess<Tasks>(new URL('./parser-process.ts', import.meta.url), 5000);

/** Reads what devices, media servers and data sources answer, and graphics of other people. */
export function parse<Name extends keyof Tasks>(
  task: Name,
  ...input: Parameters<Tasks[Name]>
): Promise<Awaited<ReturnType<Tasks[Name]>>> {
  return parser.parse(task, ...input);
}
