import { setTimeout } from 'node:timers/promises';
import type { SnapshotItem } from '../../app/shared/mediaCatalog.ts';
import { postJson } from '../../tests/support/accounts.ts';

// Beside a show, without a pause: a source with many files is taken over, each time with other names, while an operator
// changes the rundown. Tells its parent how many files each takeover had.

const WORDS = ['Interview', 'Österreich', 'Café', 'Night', 'Stadium', 'Opening', 'Ανάλυση', 'Новости', '東京', 'Goal'];
const FILES = 20_000;
const CHANGE_MS = 50;

/** A source as an archive has it: clips, sounds and stills in folders of folders. */
export const filesOf = (turn: number): SnapshotItem[] =>
  Array.from({ length: FILES }, (_, file) => {
    const name = `${WORDS[file % WORDS.length]} ${turn} ${WORDS[(file * 7) % 9]} ${file}.${['mp4', 'wav', 'png'][file % 3]}`;
    const folder = `Season ${file % 20}/Week ${file % 400}`;
    const times = { createdAt: 1_700_000_000_000 + file * 1000, changedAt: 1_750_000_000_000 + file * 1000 };
    return {
      path: `${folder}/File ${file}.${name.split('.').at(-1)}`,
      name,
      size: file,
      virtualFolder: folder,
      ...times,
    };
  });

/** Each change is written by the thread that also sends out the pictures. */
async function changeRundown(url: string, headers: Record<string, string>): Promise<never> {
  const rundown = `${url}/api/playlist`;
  const playlist = [{ id: 1, template: 'RU3/wrapper.html', f0: 'Guest', duration: 5 }];
  await postJson(`${rundown}/import`, { playlist }, headers);
  await postJson(`${rundown}/couple`, { itemIds: [1], bucketId: 'one' }, headers);
  for (let turn = 0; ; turn += 1) {
    const answer = await postJson(`${rundown}/bucket/meta`, { bucketId: 'one', name: `Take ${turn}` }, headers);
    if (!answer.ok) throw new Error(`The rundown didn't change: ${await answer.text()}`);
    await setTimeout(CHANGE_MS);
  }
}

if (process.argv[1] === import.meta.filename) {
  const [url = '', id = '', cookie = ''] = process.argv.slice(2);
  const headers = { Cookie: cookie };
  process.on('disconnect', () => process.exit());
  void changeRundown(url, headers);
  for (let turn = 1; ; turn += 1) {
    const snapshot = { connectionId: id, items: filesOf(turn), completeScan: true };
    const answer = await postJson(`${url}/api/media-server/catalog/connection-sync`, snapshot, headers);
    process.send?.(((await answer.json()) as { syncedItems: number }).syncedItems);
  }
}
