import { execFile } from 'node:child_process';
import { isAbsolute } from 'node:path';
import { promisify } from 'node:util';
import { messageOf } from '../../../utils/errors.ts';

/** The flag of files whose content macOS fetches when somebody reads them. */
const DATALESS = 0x40000000;

/** Whether a file, or what an address leads to, lies only in the cloud: whoever reads it waits for its download. */
export async function isInCloud(input: string): Promise<boolean> {
  if (process.platform !== 'darwin' || !isAbsolute(input)) return false;
  try {
    const { stdout } = await promisify(execFile)('/usr/bin/stat', ['-f', '%f', input], { timeout: 2000 });
    return (Number(stdout) & DATALESS) !== 0;
  } catch (error) {
    console.warn('[Media preview] Could not inspect local file availability:', messageOf(error));
    return false;
  }
}
