import { writeFile } from 'node:fs/promises';
import { constants, setPriority } from 'node:os';

/** How far a process steps back, from 0 to 19, when there is too little of the processor for all. */
export const STEPS_BACK = {
  /** Somebody works with it. */
  aLittle: 5,
  /** It is seen on the outputs, but may be slower than they. */
  far: constants.priority.PRIORITY_BELOW_NORMAL,
  /** Nobody waits for it within the second. */
  behindAll: constants.priority.PRIORITY_LOW,
};

/**
 * For the first process of a session of its own, and all that it starts: the pictures and the sound of the outputs can't
 * wait. Linux shares the processor out among sessions first, and looks at what single processes say only within each.
 */
export function giveWay(pid: number, steps: number): void {
  try {
    setPriority(pid, steps);
  } catch {
    return; // it has ended already
  }
  if (process.platform === 'linux') writeFile(`/proc/${pid}/autogroup`, String(steps)).catch(() => {}); // shares otherwise
}
