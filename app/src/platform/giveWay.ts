import { writeFile } from 'node:fs/promises';
import { constants, setPriority } from 'node:os';

const STEPS = constants.priority.PRIORITY_BELOW_NORMAL;

/**
 * Lets the first process of a session, and all that it starts, step back when there is too little of the processor for
 * all: the pictures of the outputs can't wait. Linux shares it out among sessions first, and looks at what single
 * processes say only within each.
 */
export function giveWay(pid: number): void {
  try {
    setPriority(pid, STEPS);
  } catch {
    return; // it has ended already
  }
  if (process.platform === 'linux') writeFile(`/proc/${pid}/autogroup`, String(STEPS)).catch(() => {}); // shares otherwise
}
