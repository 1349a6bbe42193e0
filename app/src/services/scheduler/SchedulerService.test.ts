/*
 * Runs the scheduler against a database opened for tests, with the real user and team services
 * except for one stub. The tests share that database, and a new user before each of them brings an
 * empty calendar, so they needn't clear up after themselves. Bookings are written for an owner and
 * read back through a resolved scope, hence the two kinds of helpers. Where whole objects are
 * compared, updatedAt is taken out first because it depends on the moment of writing.
 */
import assert from 'node:assert/strict';
import { after, beforeEach, test } from 'node:test';
import { openTestDatabase } from '../../../../tests/support/testDatabase.ts';
import { formatDateKeyFromDate } from '../../../shared/calendarDays.ts';
import type { CalendarOwner } from '../../repositories/scheduler/SchedulerRepository.ts';
import { TeamRepository } from '../../repositories/TeamRepository.ts';
import { UserRepository } from '../../repositories/UserRepository.ts';
import { TeamService } from '../TeamService.ts';
import { resolveSchedulerDataScope } from './SchedulerScope.ts';
import { SchedulerService } from './SchedulerService.ts';

const { database, cleanUp } = openTestDatabase();
after(cleanUp);
const db = database.getDb();
const users = new UserRepository(database);
const teams = new TeamService(new TeamRepository(database), users);
const scheduler = new SchedulerService(db);

let user = 0;
beforeEach(() => {
  // The random address keeps users of different tests apart in the shared database.
  user = users.create({ email: `${crypto.randomUUID()}@example.com`, name: 'Ada' }).id;
});

/**
 * Without a choice the scope resolves to the team's calendar. The default user is looked up at
 * each call, so it is the one of the running test.
 */
const scopeOf = (choice?: string, userId = user) => resolveSchedulerDataScope(userId, choice, teams);
/**
 * A function rather than a constant, because user changes before each test.
 */
const own = (): CalendarOwner => ({ scopeType: 'user', userId: user });
const block = { dateKey: '2024-03-30', slot: 46, playlist: [{ id: 1 }] };
/**
 * The query is spread last, so a startDate of undefined does remove the default day.
 */
const read = (query = {}) => scheduler.read(scopeOf('personal'), { startDate: '2024-03-30', ...query });

test('the window of days shown', (t) => {
  t.mock.timers.enable({ apis: ['Date'], now: Date.now() }); // it may be midnight
  const today = formatDateKeyFromDate(new Date());
  // The number of days is cut to a whole one and held between 1 and 14, with 7 for what can't be
  // read. The last day counts: 14 days from 28 February 2024 pass the leap day and end on 12
  // March. A day that doesn't exist, or none, means today.
  const cases: [object, number, string, string?][] = [
    [{ days: '3' }, 3, '2024-03-30', '2024-04-01'],
    [{ days: 'abc' }, 7, '2024-03-30', '2024-04-05'],
    [{ days: '-3' }, 1, '2024-03-30', '2024-03-30'],
    [{ days: '3.9', startDate: '2023-12-30' }, 3, '2023-12-30', '2024-01-01'],
    [{ days: '99', startDate: '2024-02-28' }, 14, '2024-02-28', '2024-03-12'],
    [{ startDate: '2024-02-30' }, 7, today],
    [{ startDate: undefined }, 7, today],
  ];
  for (const [query, days, startDate, endDate] of cases) {
    const shown = read(query);
    assert.deepEqual([shown.days, shown.startDate], [days, startDate]);
    // The cases that fall back to today name no end, so it is checked only where one is given.
    if (endDate) assert.equal(shown.endDate, endDate);
  }
});

test('a booking comes back as it was sent, with defaults for what is unusable', () => {
  const sent = {
    name: ' News ',
    eventStatus: ' Playout',
    loop: 'true',
    notes: ' n ',
    startTime: '23:00',
    endTime: '00:30',
  };
  const { id } = scheduler.saveBlock(own(), { ...block, ...sent, studioPlan: { cameras: 2 } }, user);
  // The window opens on the 31st, yet the booking of the 30th is in it, since it runs until 00:30.
  const [first] = read({ startDate: '2024-03-31' }).blocks;
  const { updatedAt, ...shown } = first!;
  assert.deepEqual(shown, {
    id,
    dateKey: '2024-03-30',
    slot: 46,
    startTime: '23:00',
    endDateKey: '2024-03-31',
    endTime: '00:30',
    name: 'News',
    contentType: 'general',
    eventStatus: 'playout',
    color: '',
    loop: true,
    notes: ' n ',
    productionInfo: {},
    teamRoles: {},
    studioPlan: { cameras: 2 },
    playlist: [{ id: 1 }],
    updatedByName: 'Ada',
  });
  // The id is sent as text and still finds the booking. No edited list is sent, so the missing
  // name is emptied, while the unusable status, time and loop fall back to their defaults.
  scheduler.saveBlock(own(), { ...block, id: String(id), eventStatus: 'live', startTime: '24:00', loop: 'yes' }, user);
  const changed = read().blocks[0]!;
  assert.deepEqual([changed.name, changed.eventStatus, changed.startTime, changed.loop], ['', 'new', null, false]);
  // The JSON fields are the exception: one that isn't sent keeps what is stored.
  assert.deepEqual(changed.studioPlan, { cameras: 2 });
});

test('who says what was edited changes only that; a booking of three days stays one', () => {
  const times = { startTime: '10:00', endTime: '12:00' };
  const fair = { ...block, ...times, slot: 20, endDateKey: '2024-04-01', studioPlan: { things: [1] } };
  const { id } = scheduler.saveBlock(own(), fair, user);
  // The list is applied in order to one booking. 'constructor' is a property that every plain
  // object inherits, so it shows that such a name in edited does no harm, and an empty list
  // changes nothing.
  const changes = [
    { name: 'Fair', edited: ['name'] },
    { notes: 'Bring lamps', edited: ['notes', 'constructor'] },
    { dateKey: '2024-04-02', edited: ['dateKey'] },
    { endTime: '09:00', edited: ['endTime'] },
    { edited: [] },
  ];
  // Each form was opened before any of the others was stored.
  for (const change of changes) scheduler.saveBlock(own(), { ...fair, id, ...change }, user);
  // Moving the start from 30 March to 2 April moves the end along, from 1 to 4 April. That is why
  // a window opening on the 4th still shows the booking.
  const { updatedAt, ...shown } = read({ startDate: '2024-04-04' }).blocks[0]!;
  assert.deepEqual(shown, {
    id,
    name: 'Fair',
    notes: 'Bring lamps',
    contentType: 'general',
    eventStatus: 'new',
    color: '',
    loop: false,
    dateKey: '2024-04-02',
    slot: 20,
    startTime: '10:00',
    endDateKey: '2024-04-04',
    endTime: '09:00',
    productionInfo: {},
    teamRoles: {},
    studioPlan: { things: [1] },
    playlist: [{ id: 1 }],
    updatedByName: 'Ada',
  });
  // An end day before the start is raised to the start day, here 2 April.
  scheduler.saveBlock(own(), { id, endDateKey: '2024-04-01', edited: ['endDateKey'] }, user);
  assert.equal(read({ startDate: '2024-04-02' }).blocks[0]!.endDateKey, '2024-04-02');
  // An edit needs a stored booking to apply to, so an unknown id is refused instead of creating
  // one.
  assert.throws(() => scheduler.saveBlock(own(), { id: 999_999, edited: ['name'] }, user), /not found/);
});

test('a calendar is news as soon as anything in it changed', () => {
  // Passing the known version asks whether anything differs from it; null means no news.
  const news = (known?: string) => scheduler.readNews(scopeOf('personal'), { startDate: block.dateKey, known });
  const changes = [
    () => scheduler.saveBlock(own(), block, user),
    () => scheduler.saveBlock(own(), { ...block, name: 'Second' }, user),
    () => scheduler.saveFallback(own(), { playlist: [] }, user),
    () => scheduler.deleteBlock(own(), block),
  ];
  for (const change of changes) {
    const { version } = news()!;
    // Checked before the change as well: otherwise a version that differs at every call would pass
    // the test.
    assert.equal(news(version), null);
    change();
    assert.ok(news(version));
  }
});

test('JSON fields are kept or cleared as a whole, and refused when they are too long', () => {
  const { id } = scheduler.saveBlock(own(), { ...block, productionInfo: '{"a":1}' }, user);
  // Reads the column itself, because the service answers parsed values and would hide how the text
  // is stored.
  const stored = () =>
    db.prepare('SELECT production_info_json FROM playlist_hour_schedules WHERE id = ?').pluck().get(id);
  // The cases build on each other in one row. The long text has 49,996 characters plus four for
  // brackets and quotes, which makes exactly 50,000 and is still accepted.
  const cases: [object, string][] = [
    [{}, '{"a":1}'],
    [{ productionInfo: 'no json' }, '{}'],
    [{ productionInfo: ['x'.repeat(49_996)] }, JSON.stringify(['x'.repeat(49_996)])],
    [{ productionInfo: null }, '{}'],
  ];
  for (const [change, expected] of cases) {
    scheduler.saveBlock(own(), { ...block, id, ...change }, user);
    assert.equal(stored(), expected);
  }
  // One character more, 50,001 in all, is over the limit.
  const tooLong = { ...block, id, productionInfo: ['x'.repeat(49_997)] };
  assert.throws(() => scheduler.saveBlock(own(), tooLong, user), { statusCode: 413 });
});

test('what is no place on the calendar or no rundown is refused', () => {
  // Each case spoils one value of an otherwise valid booking, so the message shows which check
  // refused it.
  const cases: [object, RegExp][] = [
    [{ dateKey: '2024-02-30' }, /Invalid dateKey or slot/],
    [{ slot: 48 }, /Invalid dateKey or slot/],
    [{ slot: undefined }, /Invalid dateKey or slot/],
    [{ playlist: {} }, /playlist must be an array/],
    [{ id: 999_999 }, /Scheduled block not found/],
  ];
  for (const [change, message] of cases) {
    assert.throws(() => scheduler.saveBlock(own(), { ...block, ...change }, user), message);
  }
  // An id alone doesn't say what to delete; the day and slot are required too.
  assert.throws(() => scheduler.deleteBlock(own(), { id: 1 }), /Invalid dateKey or slot/);
});

test('a calendar belongs to its team or its user, and nobody else changes it', () => {
  const personal = scheduler.saveBlock(own(), block, user).id;
  // The new user already has an active team, although this test created none.
  const team = scopeOf();
  assert.deepEqual([team.calendarScope, team.availableScopes.team], ['team', true]);
  const shared = scheduler.saveBlock(team.owner, { ...block, slot: 3 }, user).id;

  assert.deepEqual(
    read().blocks.map(({ id }) => id),
    [personal],
  );
  const stranger = users.create({ email: `${crypto.randomUUID()}@example.com` }).id;
  // The stranger tries it from both calendars that he can have, his team's and his own.
  for (const owner of [scopeOf('team', stranger).owner, scopeOf('personal', stranger).owner]) {
    for (const id of [personal, shared]) {
      assert.throws(() => scheduler.saveBlock(owner, { ...block, id }, stranger), /not found/);
      // Unlike saving, deleting a booking of another calendar doesn't throw. That it had no effect
      // shows further down, where the team's booking is still read.
      scheduler.deleteBlock(owner, { ...block, id });
    }
    // Without an id the day and slot choose the booking, and again only within the owner's
    // calendar.
    scheduler.deleteBlock(owner, block);
  }
  assert.equal(scheduler.read(team, { startDate: block.dateKey }).blocks[0]?.id, shared);
  scheduler.deleteBlock(own(), block);
  assert.deepEqual(read().blocks, []);

  // Stands in for a user without any team, which the real service doesn't give here. The request
  // for the team's calendar is still reported as such, next to the personal one that was resolved.
  const alone = { getActiveTeam: () => null, getTeam: () => null };
  const { owner, ...scope } = resolveSchedulerDataScope(user, 'team', alone);
  assert.deepEqual(owner, own());
  assert.deepEqual([scope.requestedScope, scope.calendarScope], ['team', 'personal']);
  assert.equal(scope.availableScopes.team, false);
});

test('who works in another team by now still writes into the calendar that he saw', () => {
  const seen = teams.createTeam(user, 'News');
  // The second team becomes the active one, so only the team id passed along can lead back to the
  // first.
  teams.switchTeam(user, teams.createTeam(user, 'Sports').id);
  const scopeSeen = (userId: number) => resolveSchedulerDataScope(userId, 'team', teams, seen.id);
  assert.deepEqual(scopeSeen(user).owner, { scopeType: 'team', teamId: seen.id });
  const stranger = users.create({ email: `${crypto.randomUUID()}@example.com` }).id;
  // The message comes from the team service, which throws before the scope's own check for a
  // missing team is reached.
  assert.throws(() => scopeSeen(stranger), /not a member/);
});

test('a calendar has one fallback', () => {
  assert.equal(read().fallback, null);
  scheduler.saveFallback(own(), { playlist: [1], name: 'Loop', color: ' red ' }, user);
  // The second save replaces the first as a whole: the colour isn't carried over, and a blank name
  // becomes the default.
  scheduler.saveFallback(own(), { playlist: [2], name: ' ' }, user);
  const { updatedAt, ...fallback } = read().fallback!;
  assert.deepEqual(fallback, { name: 'Fallback', contentType: 'fallback', color: '', playlist: [2] });
});
