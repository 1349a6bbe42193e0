import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { findBrowser } from '../../app/src/platform/browser/findBrowser.ts';

/** In its sandbox no page tells which process it is. For root, browsers have none anyway. */
export function openSandbox(folder: string): void {
  if (process.platform === 'win32' || process.getuid?.() === 0) return;
  const program = join(folder, 'browser.sh');
  writeFileSync(program, `#!/bin/sh\nexec '${findBrowser()}' "$@" --no-sandbox --test-type\n`, { mode: 0o755 });
  process.env.TORVA_BROWSER = program;
}
