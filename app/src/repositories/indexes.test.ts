/*
 * Checks by SQLite's own query plans that statements reach their rows through an index instead of
 * reading whole tables. The first two tests let plansOf record the SQL that some work prepares and
 * then judge the plans; the third compares foreign keys with indexes in the schema itself. They
 * share one connection, whose prepare is swapped while the work runs, so that work has to be
 * synchronous.
 */
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { openTestDatabase } from '../../../tests/support/testDatabase.ts';
import { AccountRoom } from './AccountRoom.ts';
import { BucketRepository } from './BucketRepository.ts';
import { InboxRepository } from './mail/InboxRepository.ts';
import { TeamRepository } from './TeamRepository.ts';
import { UserRepository } from './UserRepository.ts';

// On the hosted service these tables have a hundred thousand rows and more, and everybody's graphics wait for a query.
const { database, cleanUp } = openTestDatabase();
const db = database.getDb();
after(cleanUp);

/** How the statements of some work find their rows. */
function plansOf(work: () => unknown): string[] {
  const { prepare } = db;
  const asked: string[] = [];
  db.prepare = ((sql: string) => {
    asked.push(sql);
    return prepare.call(db, sql);
  }) as typeof db.prepare;
  work();
  db.prepare = prepare;
  return asked.flatMap((sql) => {
    const plan = `EXPLAIN QUERY PLAN ${sql.replaceAll(/\?|@\w+/g, "''")}`;
    return db
      .prepare<[], { detail: string }>(plan)
      .all()
      .map(({ detail }) => detail);
  });
}

test('what is asked for while others play finds its rows by an index', () => {
  const [users, teams] = [new UserRepository(database), new TeamRepository(database)];
  const inbox = new InboxRepository(db);
  const cases: [string, () => unknown][] = [
    ['a page connects', () => teams.findByBroadcastToken('x')],
    ['an address is looked up', () => users.findByAddress('x')],
    ['an address with other letters is looked up', () => users.findByAddress('ö')],
    ['a recovery code is tried', () => users.getActiveRecoveryCodes('x')],
    ['templates are listed', () => new BucketRepository(db).placesBy(1)],
    ['administrators read all accounts', () => [...users.findAll()]],
    ['administrators read all teams', () => [...teams.findAll()]],
    ['the inbox is opened', () => inbox.mailsBefore({ date: '~', id: 0, bytes: 0 })],
    ['threads are counted', () => inbox.sentIn(['x'])],
  ];
  for (const [name, work] of cases) {
    const plans = plansOf(work);
    // "SCAN users" is a read of the whole table, whereas "SCAN users USING INDEX" goes on after
    // the name and passes. The name arrived is the inner page of mailsBefore, 200 rows at most.
    const whole = plans.filter((plan) => /^SCAN \w+$/.test(plan) && !/^SCAN (json_each|teams|arrived)$/.test(plan));
    assert.deepEqual(whole, [], name);
    // Without this, work that prepared no statement would pass, as it has no scans either.
    assert.ok(
      plans.some((plan) => /^SEARCH .*INDEX/.test(plan)),
      `${name}: ${plans}`,
    );
  }
});

test('whoever stores something waits for no look into all that he keeps', () => {
  const plans = plansOf(() => new AccountRoom(db).keptBy({ userId: 1 }));
  const read = plans.filter((plan) => /^(SEARCH|SCAN) (playlist|user_|api_)/.test(plan));
  // A covering index answers without touching the table's rows. The length is checked because
  // every() is true for an empty list.
  assert.ok(read.length > 0 && read.every((plan) => plan.includes('COVERING INDEX')), read.join('\n'));
});

test('what is deleted is looked for by an index wherever it may be named', () => {
  const columns = `
    SELECT t.name || '.' || k."from" FROM sqlite_master t, pragma_foreign_key_list(t.name) k
    WHERE t.type = 'table' AND k."table" IN ('users', 'teams', 'mail_campaigns', 'mail_campaign_recipients')`;
  // Only the first column of an index helps to find a row by that column alone, hence seqno 0.
  // Primary keys are added because an INTEGER PRIMARY KEY has no entry in the index list.
  const indexed = `
    SELECT t.name || '.' || c.name FROM sqlite_master t, pragma_index_list(t.name) i, pragma_index_info(i.name) c
    WHERE t.type = 'table' AND c.seqno = 0
    UNION SELECT t.name || '.' || c.name FROM sqlite_master t, pragma_table_info(t.name) c WHERE c.pk = 1`;
  assert.deepEqual(db.prepare(`${columns} EXCEPT SELECT * FROM (${indexed})`).pluck().all(), []);
});
