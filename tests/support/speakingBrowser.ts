import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { type Browser, chromium } from 'playwright-core';
import { findBrowser } from '../../app/src/platform/browser/findBrowser.ts';
import { PATIENCE_MS } from './patience.ts';

/** So loud are its microphones, without a pause: a steady level, in which every jump is a click. */
export const LEVEL = 0.5;
/** Longer than any test: the browser jumps where it begins anew. */
const SECONDS = 900;
/** A steady level needs few samples. */
const RATE = 8000;

/**
 * A browser for a desktop's windows that has two microphones, and lets a test into those windows by this port. The
 * desktop takes it as `TORVA_BROWSER`.
 */
export function makeSpeakingBrowser(folder: string, port: string): string {
  const sound = join(folder, 'steady.wav');
  writeFileSync(sound, steadySound(SECONDS));
  const program = join(folder, 'speaking-browser.sh');
  const more = `--use-fake-device-for-media-stream --use-file-for-fake-audio-capture=${sound}`;
  const script = `#!/bin/sh
case "$*" in
  *.torva/browser*) exec '${findBrowser()}' "$@" ${more} --remote-debugging-port=${port} --window-size=1366,768 ;;
esac
exec '${findBrowser()}' "$@"
`;
  writeFileSync(program, script, { mode: 0o755 });
  return program;
}

/** A file of 16 bits, one channel. */
export function steadySound(seconds: number): Buffer {
  const samples = new Int16Array(seconds * RATE).fill(LEVEL * 32_768);
  const header = Buffer.alloc(44);
  header.write('RIFF');
  header.writeUInt32LE(36 + samples.byteLength, 4);
  header.write('WAVEfmt ', 8);
  header.writeUInt32LE(16, 16);
  header.writeUInt16LE(1, 20);
  header.writeUInt16LE(1, 22);
  header.writeUInt32LE(RATE, 24);
  header.writeUInt32LE(2 * RATE, 28);
  header.writeUInt16LE(2, 32);
  header.writeUInt16LE(16, 34);
  header.write('data', 36);
  header.writeUInt32LE(samples.byteLength, 40);
  return Buffer.concat([header, Buffer.from(samples.buffer)]);
}

export async function windowsOf(port: string): Promise<Browser> {
  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`, { timeout: PATIENCE_MS });
  browser.contexts()[0]!.setDefaultTimeout(PATIENCE_MS);
  return browser;
}

/** Waits for a page of the desktop by the end of its address. */
export async function pageAt(browser: Browser, path: string) {
  for (;;) {
    const page = browser
      .contexts()[0]!
      .pages()
      .find((each) => each.url().endsWith(path));
    if (page) return page;
    await pause(50);
  }
}
