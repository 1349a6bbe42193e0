/*
 * Runs as a process of its own that answers a single question: which presets does one session
 * folder hold? It takes the place from the first message, reads the preset files output by output,
 * and sends back either the presets or an error text.
 */
import type { Dirent } from 'node:fs';
import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { messageOf } from '../../../utils/errors.ts';
import { inside } from '../../../utils/files/paths.ts';
import { OUTPUTS } from './capabilities.ts';
import { parseTricasterSessionPreset } from './sessionPreset.ts';
import type { SessionPlace, SessionReading, StoredPreset } from './sessionPresets.ts';
import { resolveTricasterShareRoot } from './shares.ts';

process.once('message', async (place: SessionPlace) => {
  // Failures become an answer too, so that the asking side learns the cause instead of waiting for
  // its limit.
  const reading: SessionReading = await readSession(place).then(
    (presets) => ({ presets }),
    (error) => ({ error: messageOf(error) }),
  );
  process.send?.(reading);
});
// An ordinary exit would wait for the share.
process.on('disconnect', () => process.kill(process.pid, 'SIGKILL'));

async function readSession({ session, ...owner }: SessionPlace): Promise<StoredPreset[]> {
  const root = await resolveTricasterShareRoot(owner, 'Sessions');
  const folder = root && inside(root, session) && join(root, session, 'presets');
  if (!folder) return [];
  const found: StoredPreset[] = [];
  for (const output of OUTPUTS) {
    // An output without a readable folder simply has no presets; the others are still read.
    const files = await readdir(join(folder, output), { withFileTypes: true }).catch(() => []);
    for (const [index, name] of presetFiles(files)) {
      const preset = parseTricasterSessionPreset(await readFile(join(folder, output, name), 'utf8'));
      const picture = pictureOf(name, files);
      // A preset counts only if it can be parsed and has a picture beside it.
      if (preset && picture) found.push({ ...preset, output, index, picture });
    }
  }
  return found;
}

function presetFiles(files: Dirent[]): [number, string][] {
  const presets = files.flatMap(({ name }): [number, string][] => {
    const [, number] = /^preset(\d+)\.xml$/i.exec(name) ?? [];
    return number ? [[Number(number), name]] : [];
  });
  // Sorted by number, so that 10 follows 2.
  return presets.sort(([a], [b]) => a - b);
}

const pictureOf = (name: string, files: Dirent[]): string | undefined => {
  // Case is ignored, so `preset2.xml` finds `Preset2.PNG`; the name is returned as the folder
  // spells it.
  const picture = name.replace(/xml$/i, 'png').toLowerCase();
  return files.find((file) => file.isFile() && file.name.toLowerCase() === picture)?.name;
};
