import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { openTestDatabase } from './testDatabase.ts';

const { database, cleanUp } = openTestDatabase();
after(cleanUp);
const db = database.getDb();

test('a fresh file has every table, enforces its references and waits for locks', () => {
  const count = db.prepare("SELECT count(*) FROM sqlite_master WHERE type = 'table' AND name NOT LIKE 'sqlite_%'");
  assert.equal(count.pluck().get(), 32);
  assert.equal(db.pragma('journal_mode', { simple: true }), 'wal');
  assert.equal(db.pragma('busy_timeout', { simple: true }), 5000);
  assert.throws(
    () => db.exec("INSERT INTO team_members (team_id, user_id, role) VALUES (9, 9, 'owner')"),
    /FOREIGN KEY/,
  );
});
