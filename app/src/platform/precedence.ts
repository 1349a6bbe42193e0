import { writeFile } from 'node:fs/promises';
import { constants, setPriority } from 'node:os';

const { PRIORITY_BELOW_NORMAL, PRIORITY_ABOVE_NORMAL } = constants.priority;

/**
 * Lets the first process of a session, and all that it starts, step back when there is too little of the processor for
 * all: the pictures of the outputs can't wait.
 */
export const giveWay = (pid: number): void => setShare(pid, PRIORITY_BELOW_NORMAL);

/** The other way round, where the system allows it: some do so for administrators only. */
export const comeFirst = (pid: number): void => setShare(pid, PRIORITY_ABOVE_NORMAL);

/** Linux shares the processor out among sessions first, and looks at what single processes say only within each. */
function setShare(pid: number, steps: number): void {
  try {
    setPriority(pid, steps);
  } catch {
    return; // it has ended already, or may not
  }
  if (process.platform === 'linux') writeFile(`/proc/${pid}/autogroup`, String(steps)).catch(() => {}); // shares otherwise
}
