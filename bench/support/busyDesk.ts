/*
 * Keeps two endless loops going side by side, one for uploads and one for rundowns, which share
 * nothing but the account's cookie. Each request is checked and reported to the parent before its
 * loop sends the next. The parent ends both by disconnecting.
 */
import { postJson } from '../../tests/support/accounts.ts';

// An operator before the show: brings in one large file after the other, and meanwhile changes a long rundown and opens
// others, without a pause. Tells its parent what is done.

export type Done = 'uploaded' | 'changed' | 'opened';

/**
 * 200 MiB, made once and sent again under a new name each time, so that preparing files takes no
 * time between uploads.
 */
const FILE = new Blob([Buffer.alloc(200 * 1024 * 1024, 1)]);
const ROWS = 1000;
const CHANGES = 20;

const [url = '', source = '', cookie = ''] = process.argv.slice(2);
const headers = { Cookie: cookie };

async function done(what: Done, answer: Response): Promise<void> {
  if (!answer.ok) throw new Error(`Not ${what}: ${await answer.text()}`);
  // The answer is read to its end first, so the parent counts finished work.
  await answer.arrayBuffer();
  process.send?.(what);
}

async function bringFiles(): Promise<never> {
  for (let file = 0; ; file += 1) {
    const body = new FormData();
    body.append('files', FILE, `Film ${file}.mp4`);
    const library = `${url}/api/tricaster-connections/${source}/media-library/upload`;
    await done('uploaded', await fetch(library, { method: 'POST', headers, body }));
  }
}

async function workOnRundowns(): Promise<never> {
  const tell = (path: string, body: object) => postJson(`${url}/api/playlist/${path}`, body, headers);
  const playlist = Array.from({ length: ROWS }, (_, row) => ({
    id: row + 1,
    template: 'RU3/wrapper.html',
    f0: 'Guest',
  }));
  // One turn reports 1 opened and 22 changed: the import, the save and 20 added rows.
  for (let turn = 0; ; turn += 1) {
    await done('opened', await tell('open', { file: null }));
    await done('changed', await tell('import', { playlist }));
    await done('changed', await tell('save-as', { title: `Show ${turn}` }));
    for (let change = 0; change < CHANGES; change += 1) {
      await done('changed', await tell('add', { insertAt: { targetId: 1, position: 'before' } }));
    }
  }
}

process.on('disconnect', () => process.exit());
// Neither loop returns, so this ends only by a failure in one of them, which then ends the process
// with an error.
await Promise.all([bringFiles(), workOnRundowns()]);
