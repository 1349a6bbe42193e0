/*
 * Fills a desk's rundown, kills the server, overwrites one page of its database file and follows
 * in a browser what the next two starts say. The first start reports the damage; after the second
 * most rows are back, with a note that parts are gone. Each start puts a new server into the same
 * variable, so the clean-up stops the latest one.
 */
import assert from 'node:assert/strict';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import Database from 'better-sqlite3';
import { postJson } from '../support/accounts.ts';
import { launchBrowser } from '../support/launchBrowser.ts';
import { startDesk } from '../support/startDesk.ts';
import { startTestServer } from '../support/startTestServer.ts';

const ROWS = 500;

test('the desk says that its database is damaged, and after the next start what is missing', async (t) => {
  let { server } = await startDesk();
  t.after(() => server.stop());
  // A hundred dots a row spread the table over many pages of the file, so one lost page costs only
  // a few rows.
  const playlist = Array.from({ length: ROWS }, (_, row) => ({
    id: row + 1,
    template: 'RU3/RU3.html',
    fields: 'f0,f1',
    f0: `Guest ${row + 1}.`,
    f1: '.'.repeat(100),
  }));
  await postJson(`${server.url}/api/playlist/import`, { playlist });
  await server.kill();
  damage(join(server.folder, '.torva/database.sqlite'), 'Guest 250.');

  const browser = await launchBrowser();
  t.after(() => browser.close());
  const startAgain = async () => {
    server = await startTestServer({ desktop: true, folder: server.folder });
    const page = await browser.newPage();
    await page.goto(`${server.url}/controller`);
    return page;
  };
  const before = await startAgain();
  await before.getByText(/The rundown could not be read.*malformed/).waitFor();
  await before.reload();
  await before.getByText('The database is damaged').waitFor();
  await server.kill();

  const page = await startAgain();
  await page.getByText('parts of its rundowns are missing').waitFor();
  await page.getByText('Guest 1.').first().waitFor();
  const answer = await fetch(`${server.url}/api/playlist`);
  const rows = (await answer.json()) as unknown[];
  // With 500 rows, more than 450 and fewer than 500 have to be there.
  assert.ok(rows.length > ROWS * 0.9 && rows.length < ROWS, `${rows.length} of ${ROWS} rows are there`);
});

/** Overwrites the page of the file that holds a text. */
function damage(file: string, text: string): void {
  const db = new Database(file);
  // Brings everything from the write-ahead log into the file and empties the log. Otherwise the
  // text might not be in the file yet, or an intact copy of the page in the log could hide the
  // damage.
  db.pragma('wal_checkpoint(TRUNCATE)');
  db.close();
  const bytes = readFileSync(file);
  const at = bytes.indexOf(text);
  // Rounds down to the start of a page of 4096 bytes: a text at 10,000 lies 1,808 into its page,
  // so bytes 8,192 to 12,287 are overwritten.
  writeFileSync(file, bytes.fill('x', at - (at % 4096), at - (at % 4096) + 4096));
}
