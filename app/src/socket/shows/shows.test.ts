/*
 * Runs a show on a hub made of plain objects and checks what is on air, what pages are told and
 * what is relayed to them. Most tests go the same way: startShows builds the hub, commands enter
 * through hear, pages answer through shown, began, unseen or ended, and then onAir and relayed are
 * compared. Web pages and cuts pass through a DesktopWork on top of the same shows, which has to
 * begin before it puts anything on air. The order of calls is mostly what is tested, so moving a
 * line usually changes the case. Times are milliseconds of performance.now(), while hold and
 * playbackDuration are seconds.
 */
import assert from 'node:assert/strict';
import { describe, it } from 'node:test';
import { setTimeout } from 'node:timers/promises';
import { passingTime } from '../../../../tests/support/passingTime.ts';
import { type Air, afterCommand, endOf, stopCommand } from '../../../shared/air.ts';
import type { AirReport, GraphicCommand, RenderTarget } from '../../../shared/protocol.ts';
import type { HubServer, HubSocket, HubSocketState } from '../hubState.ts';
import { Bounds } from './Bounds.ts';
import { DesktopWork } from './DesktopWork.ts';
import { OutputPages } from './OutputPages.ts';
import { rememberedShow, timelineStep } from './readings.ts';
import { Shows } from './Shows.ts';

const ROOM = 'user_7';
/**
 * Has no hold, so it stays until something takes it out; a test that needs an end passes one in.
 */
const graphic = (itemId: string, more: Partial<GraphicCommand> = {}): GraphicCommand => ({
  itemId,
  template: 'RU3/RU3.html',
  animation: 'animate-in',
  ...more,
});
/**
 * What is passed as more lands inside ndiVideo, not on the command: a test that wants another hold
 * has to spread the clip and set it outside. Without a sourceGroupId the clip has no group in
 * which to replace another.
 */
const clip = (itemId: string, more: object = {}): GraphicCommand => ({
  itemId,
  template: '__tricaster__',
  hold: 60,
  ndiVideo: {
    action: 'play',
    connectionId: 1,
    path: 'a.mp4',
    playbackDuration: 60,
    replaceGroupOnReady: true,
    ...more,
  },
});
const out = (itemId: string) => graphic(itemId, { animation: 'animate-out' });

/** A hub with the shows of a server that has just begun, or runs for long, and the render pages connected to it. */
function startShows({ hasRunFor = 3_600_000, bounds = null as Bounds | null } = {}) {
  const sockets = new Map<string, HubSocket>();
  // The room has to be there from the start, since connect adds its page to this set without
  // creating one.
  const adapter = { rooms: new Map([[ROOM, new Set<string>()]]) };
  // What is emitted to a whole room is dropped here. So a page's told holds just what was sent to
  // that page itself, and commands heard before it connects leave no trace there.
  const io = { to: () => ({ emit() {} }), of: () => ({ adapter, sockets }) } as unknown as HubServer;
  const relayed: [string, RenderTarget][] = [];
  // The callback stands where commands that the server itself gives go out. What a test passes to
  // hear isn't expected here, so an empty relayed means that the server added nothing of its own.
  const shows = new Shows(io, (_, command, target) => relayed.push([wordsOf(command), target]), bounds);
  // The start is set back by hasRunFor: an hour by default, so that the server counts as one that
  // knows its show. With a small value it may still learn from pages what was on air before it.
  const pages = new OutputPages(io, shows, performance.now() - hasRunFor);
  const connect = (state: Partial<HubSocketState> = {}) => {
    const told: string[] = [];
    // The state comes last, so a key that is given as undefined still overrides: that is how a
    // page without a userId is made.
    const data = { userId: 7, output: 1, isPainted: true, connectedAt: performance.now(), roomName: ROOM, ...state };
    const emit = (event: string, command?: GraphicCommand) => told.push(command ? wordsOf(command) : event);
    const page = { data, rooms: new Set([ROOM]), emit } as unknown as HubSocket;
    // The number of sockets so far makes the id, '0' and then '1'. That stays unique because no
    // test takes a socket away.
    const id = String(sockets.size);
    sockets.set(id, page);
    adapter.rooms.get(ROOM)!.add(id);
    return { page, told };
  };
  // It reads the air anew at each call. A list taken once would go stale with the next command.
  return { shows, pages, connect, relayed, onAir: () => [...shows.of(ROOM).air.keys()] };
}

/**
 * The animation wins over the clip's action: a graphic gives 'a in' or 'a out', and a clip, which
 * has no animation, 'c play' or 'c stop'.
 */
const wordsOf = ({ itemId, animation, ndiVideo }: GraphicCommand) =>
  `${itemId} ${animation?.replace('animate-', '') ?? ndiVideo?.action}`;

/**
 * Each graphic is said to be there for a minute. One with a hold of 5 was therefore to end 55
 * seconds ago, which a case below relies on.
 */
const shown = (...commands: GraphicCommand[]): AirReport['graphics'] =>
  commands.map((command) => ({ command, since: performance.now() - 60_000 }));

describe('a render page that connects', () => {
  // One second after its start the server still waits for somebody to name what pages show; with
  // the default of an hour it takes an unknown graphic out.
  const JUST_BEGUN = 1000;
  const bare = { isTeamBroadcast: true, userId: undefined };
  const team = { ...bare, broadcastToken: 'team' };
  // In order: what the server was told before, what the page says it shows, what the page is then
  // sent, and what is on air afterwards. The state and the age of the server follow where they
  // matter.
  type Case = [name: string, told: GraphicCommand[], shows: GraphicCommand[], hears: string[], air: string[]];
  const cases: [...Case, state?: Partial<HubSocketState>, hasRunFor?: number][] = [
    ['it was restarted', [graphic('a')], [], ['a in'], ['a']],
    ['it may have missed a change', [graphic('a')], [graphic('a')], ['a in'], ['a']],
    ['it missed an out', [graphic('a')], [graphic('b')], ['b out', 'a in'], ['a']],
    ['it shows what was there before the server', [], [graphic('b')], ['b in'], ['b'], {}, JUST_BEGUN],
    ['that was taken out since', [out('b')], [graphic('b')], ['b out'], [], {}, JUST_BEGUN],
    ['a team’s page is not believed, but has time', [], [graphic('b')], [], [], team, JUST_BEGUN],
    ['nobody has named it in time', [], [graphic('b')], ['b out'], [], { ...team, connectedAt: -20_000 }, JUST_BEGUN],
    ['of an account nobody names it', [], [graphic('b')], [], [], { ...bare, connectedAt: -20_000 }, JUST_BEGUN],
    ['that was to end before', [], [graphic('b', { hold: 5 })], ['b out'], [], bare, JUST_BEGUN],
    ['it is another output', [graphic('a')], [], [], ['a'], { output: 2 }],
  ];
  for (const [name, told, shows, hears, air, state, hasRunFor] of cases) {
    it(`is brought up to date: ${name}`, () => {
      const hub = startShows({ hasRunFor });
      // Told before the page connects, as the page is to learn of it from the answer to its own
      // report.
      for (const command of told) hub.shows.hear(ROOM, command, 1);
      const { page, told: heard } = hub.connect(state);
      hub.pages.shown(page, shown(...shows));
      assert.deepEqual([heard, hub.onAir()], [hears, air]);
    });
  }

  // Both pages give the same empty report. The one that isn't painted must cause no relay, or a
  // browser that merely looks on would start the clip again for the viewers.
  it('gets a clip back only where it goes out to receivers', () => {
    const { shows, pages, connect, relayed } = startShows();
    shows.hear(ROOM, clip('c'), 1);
    pages.shown(connect({ isPainted: false }).page, []);
    assert.deepEqual(relayed, []);
    pages.shown(connect().page, []);
    assert.deepEqual(relayed, [['c play', 1]]);
  });

  it('gets a clip back once, also when all outputs come back at the same moment', () => {
    const { shows, pages, connect, relayed } = startShows();
    shows.hear(ROOM, clip('c'), 'both');
    const both = [connect({ output: 1 }), connect({ output: 2 })];
    // Both outputs report twice before anything is seen. The first round relays the clip once to
    // each output; the second must add nothing, though the pages still show nothing.
    for (const _ of ['connected', 'asked']) for (const { page } of both) pages.shown(page, []);
    assert.deepEqual(relayed, [
      ['c play', 1],
      ['c play', 2],
    ]);
  });

  // A first picture on output 1 says nothing about output 2. If it counted for both, the late page
  // would be taken for one that has the clip already, and would stay empty.
  it('gets a clip also when that is seen on the other output before it can say what it shows', () => {
    const { shows, pages, connect, relayed } = startShows();
    const { page } = connect({ output: 1 });
    shows.hear(ROOM, clip('c'), 'both');
    const late = connect({ output: 2 });
    pages.began(page, { itemId: 'c', now: 0, since: 1000, trimStart: 0 });
    pages.shown(late.page, []);
    assert.deepEqual(relayed, [['c play', 2]]);
  });

  it('gets no clip that was over meanwhile, and nobody keeps that', () => {
    const { shows, pages, connect, relayed, onAir } = startShows();
    // With a hold of 60 it ended at -70,000 + 60,000 = -10,000, which is before the zero of the
    // clock. So it is over however early the test runs.
    const item = { command: clip('c'), outputs: [1] as const, since: -70_000 };
    shows.change(ROOM, () => ({ air: new Map([['c', item]]) }));
    pages.shown(connect().page, []);
    assert.deepEqual([relayed, onAir()], [[['c stop', 1]], []]);
  });
});

// Pages that aren't painted are browsers, and one of them may fail by itself. The graphic goes
// when all of them have said so, or as soon as a painted page does.
it('a graphic that fails leaves all pages of its output, unless only one of several browsers can’t show it', () => {
  const { shows, pages, connect, relayed, onAir } = startShows();
  const [slow, other] = [connect({ isPainted: false }).page, connect({ isPainted: false }).page];
  // The painted page is connected by its function, so it isn't there yet in the first round. In
  // that round the second browser decides; in the next one the painted page does, though the other
  // browser has said nothing.
  for (const last of [() => other, () => connect().page]) {
    shows.hear(ROOM, graphic('a'), 1);
    // A page that says it twice still counts as one, or a single browser could take the graphic
    // from everybody.
    for (const _ of ['told', 'told again']) pages.ended(slow, 'a');
    assert.deepEqual([relayed, onAir()], [[], ['a']]);
    pages.ended(last(), 'a');
    // The splice empties relayed as it reads it, so the next round starts from nothing.
    assert.deepEqual([relayed.splice(0), onAir()], [[['a out', 1]], []]);
  }
});

describe('a clip', () => {
  it('that is never seen leaves the one before it on air, and unplayed', () => {
    // Three ways for the new clip to go before its first picture: its page gives it up, its page
    // says it ended, or somebody stops it. Each has to bring the old one back.
    for (const end of ['unseen', 'ended', 'stopped']) {
      const { shows, pages, connect, onAir, relayed } = startShows();
      const { page } = connect();
      shows.hear(ROOM, clip('old', { sourceGroupId: 'x' }), 1);
      // The old clip has to be seen first. Otherwise it would count as unseen when the new one
      // replaces it, and would not be kept for coming back.
      pages.began(page, { itemId: 'old', now: 0, since: 0, trimStart: 0 });
      shows.hear(ROOM, clip('new', { sourceGroupId: 'x' }), 1);
      shows.hear(ROOM, clip('over both', { sourceGroupId: 'y' }), 1);
      // The old clip has left the air as soon as the new one is told, though it is still in the
      // picture. The one of group y replaces neither.
      assert.deepEqual(onAir(), ['new', 'over both']);
      if (end === 'unseen') pages.unseen(page, 'new');
      else if (end === 'ended') pages.ended(page, 'new');
      else shows.hear(ROOM, { ...clip('new'), ndiVideo: { action: 'stop', itemId: 'new' } }, 1);
      // The old clip comes back to its former place, below the one that was told after it, and not
      // at the end of the list.
      assert.deepEqual(onAir(), ['old', 'over both'], end);
      assert.deepEqual(relayed, end === 'stopped' ? [] : [['new stop', 1]], 'a browser of that output may show it');
      // What nobody has seen isn't marked as played.
      if (end === 'unseen') assert.ok(!shows.tellOf(ROOM).played.some(([key]) => key === 'new'));
    }
  });

  it('stays on each output until the next one is seen there', () => {
    const { shows, pages, connect, relayed } = startShows();
    const { page } = connect({ output: 1 });
    const other = connect({ output: 2 }).page;
    const see = (on: HubSocket, itemId: string) => pages.began(on, { itemId, now: 0, since: 0, trimStart: 0 });
    const next = clip('new', { sourceGroupId: 'x' });
    shows.hear(ROOM, clip('old', { sourceGroupId: 'x' }), 'both');
    for (const on of [page, other]) see(on, 'old');
    // Told again, the clip must not forget what leaves with it. The old one isn't on air any more
    // by then, so it is known just from what the first telling noted.
    for (const _ of ['told', 'told again']) shows.hear(ROOM, next, 'both');
    see(other, 'new');
    // A mute is no play: it must neither put the clip back where it comes later nor count as a
    // picture on output 1.
    shows.hear(ROOM, { ...next, ndiVideo: { action: 'mute', itemId: 'new', muted: true } }, 'both');
    pages.unseen(page, 'new');
    // The page may report the same clip twice in different words. The second report must not take
    // away the old clip that has just come back, nor relay another stop.
    pages.ended(page, 'new');
    const { air } = shows.of(ROOM);
    // Each output has its own account: on output 2 the new clip was seen and the old one left, on
    // output 1 it went the other way.
    assert.deepEqual([air.get('old')?.outputs, air.get('new')?.outputs], [[1], [2]]);
    assert.deepEqual(relayed, [['new stop', 1]], 'nothing broke off on the other output');
  });

  it('takes everything along that it replaced, with its first picture', () => {
    const group = { sourceGroupId: 'x' };
    // The last list holds the stops that the server has to send. It stays empty where the play
    // command itself makes the engine call the old clip off; the others are what that command
    // can't cover.
    const cases: [string, GraphicCommand[], string[]][] = [
      ['its command does so', [clip('new', group)], []],
      [
        'it was told twice, in different groups',
        [clip('new', group), clip('new', { sourceGroupId: 'y' })],
        ['old stop'],
      ],
      [
        'it was played again by a key that knew of nothing to replace any more',
        [clip('new', { replaces: ['old'] }), clip('new')],
        ['old stop'],
      ],
      ['a still ends no sound', [clip('new', { ...group, mediaType: 'image' })], ['old stop']],
      [
        'a still comes by itself',
        [clip('still', { ...group, mediaType: 'image' }), clip('new', group)],
        ['still stop'],
      ],
    ];
    for (const [name, told, stopped] of cases) {
      const { shows, pages, connect, relayed, onAir } = startShows();
      const { page } = connect();
      const see = (itemId: string) => pages.began(page, { itemId, now: 0, since: 0, trimStart: 0 });
      shows.hear(ROOM, clip('old', group), 1);
      see('old');
      // None of these is seen in between, so what the first one was to replace has to pass on to
      // the next.
      for (const command of told) shows.hear(ROOM, command, 1);
      see('new');
      const commands = relayed.map(([words]) => words);
      assert.deepEqual([commands, onAir()], [stopped, ['new']], name);
    }
  });

  // The old clip is awaited by two others at once. It may come back when the last of them has gone
  // unseen, not with the first.
  it('that was to replace what another one is to replace too brings it back only when neither comes', () => {
    const { shows, pages, connect, onAir } = startShows();
    const { page } = connect();
    shows.hear(ROOM, clip('old', { sourceGroupId: 'x' }), 1);
    pages.began(page, { itemId: 'old', now: 0, since: 0, trimStart: 0 });
    shows.hear(ROOM, clip('all', { replaceAllOnReady: true }), 1);
    shows.hear(ROOM, clip('new', { sourceGroupId: 'x' }), 1);
    shows.hear(ROOM, stopCommand('all'), 1);
    // With 'all' stopped, 'new' is still to replace the old clip, so that stays off the air.
    // Bringing it back here would put it on air just to lose it again.
    assert.deepEqual(onAir(), ['new']);
    pages.unseen(page, 'new');
    assert.deepEqual(onAir(), ['old']);
  });

  it('that is never seen brings nothing back that has gone meanwhile', () => {
    for (const how of ['ended', 'stopped', 'played again']) {
      const { shows, pages, connect, onAir } = startShows();
      const { page } = connect();
      // Neither a hold nor a playback length, so the old clip can't end by itself, and what
      // removes it is the way under test.
      const old = clip('old', { sourceGroupId: 'x', playbackDuration: 0 });
      const next = clip('new', { sourceGroupId: 'x' });
      shows.hear(ROOM, { ...old, hold: 0 }, 1);
      pages.began(page, { itemId: 'old', now: 0, since: 0, trimStart: 0 });
      shows.hear(ROOM, next, 1);
      // The old clip is off the air here but still kept for coming back, so its end has to reach
      // that store as well.
      if (how === 'ended') pages.ended(page, 'old');
      if (how === 'stopped') shows.hear(ROOM, stopCommand('old'), 1);
      if (how === 'played again') shows.hear(ROOM, old, 1);
      // Played again, the old clip has replaced the new one in turn, so it is the one that is
      // awaited. When it isn't seen either, its own earlier picture must not return.
      pages.unseen(page, how === 'played again' ? 'old' : 'new');
      assert.deepEqual(onAir(), [], how);
    }
  });

  it('is off the air when its page says so, however soon, unless it was played again since it began', () => {
    for (const hold of [0, 60]) {
      const { shows, pages, connect, onAir } = startShows();
      const { page } = connect();
      shows.hear(ROOM, { ...clip('c', { playbackDuration: hold }), hold }, 1);
      // The third argument tells how long ago that playing began. 20 seconds is before this clip
      // was told, so the message belongs to an earlier playing and is passed over; the 10
      // milliseconds below fit this one.
      pages.ended(page, 'c', 20_000);
      assert.deepEqual(onAir(), ['c']);
      pages.ended(page, 'c', 10);
      assert.deepEqual(onAir(), []);
    }
  });

  it('counts from its first picture, and ends where viewers see it', () => {
    const { shows, pages, connect, onAir } = startShows();
    const [painted, other] = [connect(), connect({ isPainted: false })];
    shows.hear(ROOM, clip('c'), 1);
    const { since } = shows.of(ROOM).air.get('c')!;
    // The page's clock is its own, so just the difference counts: 13,000 - 9,000 puts the first
    // picture 4 seconds ahead, and since moves by that on the server's clock.
    pages.began(painted.page, { itemId: 'c', now: 9000, since: 9000 + 4000, trimStart: 0 });
    assert.ok(shows.of(ROOM).air.get('c')!.since >= since + 4000);
    shows.hear(ROOM, clip('c', { playbackDuration: 0 }), 1);
    shows.change(ROOM, ({ air }) => ({
      air: new Map([...air].map(([key, item]) => [key, { ...item, since: -9000 }])),
    }));
    // The browser is on the same output but isn't what viewers see, so its end changes nothing.
    // The same words from the painted page take the clip off.
    pages.ended(other.page, 'c');
    assert.deepEqual(onAir(), ['c']);
    pages.ended(painted.page, 'c');
    assert.deepEqual(onAir(), []);
  });
});

// From 1000 without an end, a length of 5 would have been over at 6000, so at 61,000 it counts
// from there and gives 66,000. The same length again doesn't push that on, and 62 gives 61,000 +
// 62,000 = 123,000. In the last case 8 seconds are still running when 10 are set, so the start
// stays and the end is 1000 + 10,000 = 11,000.
it('a length that is set on air counts from then on if it would be over already', () => {
  const heard = (air: Air, hold: number, now: number) => afterCommand(air, graphic('a', { hold }), 1, now);
  const end = (air: Air) => endOf(air.get('a')!);
  const shortened = heard(heard(new Map(), 0, 1000), 5, 61_000);
  assert.equal(end(shortened), 66_000);
  assert.equal(end(heard(shortened, 5, 62_000)), 66_000);
  assert.equal(end(heard(shortened, 62, 62_000)), 123_000, 'a longer one');
  assert.equal(end(heard(heard(new Map(), 8, 1000), 10, 4000)), 11_000);
});

describe('a web page', () => {
  const web = (itemId: string, more: Partial<GraphicCommand> = {}): GraphicCommand => ({
    itemId,
    template: '',
    action: 'web',
    animation: 'animate-in',
    url: 'https://a.example/',
    ...more,
  });
  // The third function says what a row really is, whatever the command claims: the row 'switcher'
  // is a cut, and the others are web pages.
  const startWork = () => {
    const hub = startShows();
    const work = new DesktopWork(
      hub.shows,
      () => ROOM,
      (row) => (row === 'switcher' ? row : 'web'),
    );
    const shown: (string | undefined)[] = [];
    let standing: string | undefined;
    hub.shows.onWebPage = (_, page, before) => {
      shown.push(page?.command.itemId);
      standing = before?.command.itemId;
    };
    // standing is handed out as a function because the callback keeps changing the variable; its
    // value would be fixed at undefined here.
    return { ...hub, work, shown, standing: () => standing, item: (key: string) => hub.shows.of(ROOM).air.get(key) };
  };

  it('is on air where a desktop is, counts from its first picture, and then takes the place of clips', () => {
    const { shows, pages, connect, work, onAir, item, shown, relayed } = startWork();
    work.hear(ROOM, web('1'), 1);
    assert.deepEqual(onAir(), [], 'no desktop');
    work.begin(ROOM, false);
    // The command calls itself a web page, but the row is looked up and is none, so nothing goes
    // on air.
    work.hear(ROOM, web('switcher'), 1);
    assert.deepEqual(onAir(), [], 'the row is none');
    shows.hear(ROOM, clip('b', { sourceGroupId: 'x' }), 1);
    pages.began(connect().page, { itemId: 'b', now: 0, since: 0, trimStart: 0 });
    // Clip b has been seen and c not yet: b is off the air but still in the picture when the page
    // comes.
    shows.hear(ROOM, clip('c', { sourceGroupId: 'x' }), 1);
    work.hear(ROOM, web('1', { hold: 0.001, url: 'https://evil.example/' }), 'both');
    // While the page loads, the clip stays beside it and the page has no end. Otherwise its hold
    // of a millisecond could run out before anybody sees it.
    assert.deepEqual([onAir(), item('1')!.isLoading, endOf(item('1')!)], [['c', '1'], true, null]);
    work.pageBegan('1', { url: 'https://a.example/', priority: 1 });
    const gone = relayed.map(([words]) => words);
    // The address on air is the one that the desktop gives, not the one in the command. Both clips
    // are stopped, also b, which is no longer on air but still in the picture.
    assert.deepEqual([onAir(), item('1')!.command.url, gone], [['1'], 'https://a.example/', ['c stop', 'b stop']]);
    work.hear(ROOM, web('2'), 1);
    assert.deepEqual([onAir(), shown.at(-1)], [['1', '2'], '2']);
    work.pageBegan('2', { url: 'https://b.example/', priority: 1 });
    assert.deepEqual(onAir(), ['2'], 'there is one at a time');
    shows.clear(ROOM);
    // The callback may name the same page several times in a row, so repeats are folded and just
    // the changes compared.
    assert.deepEqual(
      shown.filter((key, at) => key !== shown[at - 1]),
      ['1', '2', undefined],
    );
  });

  it('is opened again by the window of a desktop that crashed, and the one that it was replacing isn’t', () => {
    const { shows, work } = startWork();
    work.begin(ROOM, false);
    work.hear(ROOM, web('1'), 1);
    work.pageBegan('1', { url: 'https://a.example/', priority: 1 });
    work.hear(ROOM, web('2'), 1);
    const anew = startWork();
    // The second argument marks the memory as the desktop's own; without it web pages are left
    // out. An item with standsFor is dropped even then, which is why '1' doesn't return.
    anew.shows.join(ROOM, rememberedShow(shows.tellOf(ROOM), true)!);
    anew.work.begin(ROOM, false, true);
    assert.deepEqual([anew.onAir(), anew.shows.of(ROOM).desktop!.asked], [['2'], ['2']]);
  });

  // Each letter of the order is a key, so 'c1' means the clip and then the page. Both stay on air
  // after the first picture, and the one told last remains after its own.
  it('and a clip make room for the one that was played last, whichever shows first', () => {
    for (const order of ['c1', '1c']) {
      const { shows, pages, connect, work, onAir } = startWork();
      const { page } = connect();
      work.begin(ROOM, false);
      const seeClip = () => pages.began(page, { itemId: 'c', now: 0, since: 0, trimStart: 0 });
      const seePage = () => work.pageBegan('1', { url: 'https://a.example/', priority: 1 });
      for (const key of order) key === 'c' ? shows.hear(ROOM, clip('c'), 1) : work.hear(ROOM, web('1'), 1);
      const [first, last] = order === 'c1' ? [seeClip, seePage] : [seePage, seeClip];
      first();
      assert.deepEqual(onAir(), [...order]);
      last();
      assert.deepEqual(onAir(), [order[1]]);
    }
  });

  it('stands until the next one shows or fails, its length is over, or somebody takes it out', (t) => {
    // Enabled before the show starts, so that the timer for the length of 5 seconds is set on the
    // mocked clock and letPass can fire it.
    t.mock.timers.enable({ apis: ['setTimeout'] });
    const pass = passingTime(t);
    const { shows, work, onAir, standing } = startWork();
    work.begin(ROOM, false);
    const seePage = (key: string) => work.pageBegan(key, { url: 'https://a.example/', priority: 1 });
    const takeOut = (key: string) => work.hear(ROOM, { ...web(key), animation: 'animate-out' }, 1);
    const letPass = (ms: number) => {
      pass(ms);
      t.mock.timers.tick(ms);
    };
    // Each entry has its name, what happens, and what is left on air. Unlike a clip, a page that
    // stands doesn't come back when the next one fails or is taken out: nothing is left then.
    const ends: [string, () => void, string[]][] = [
      ['the next one shows', () => seePage('2'), ['2']],
      ['the next one fails', () => work.pageFailed('2', 'did not load'), []],
      ['the next one is taken out', () => takeOut('2'), []],
      ['it is taken out', () => takeOut('1'), ['2']],
      ['its length is over', () => letPass(5000), ['2']],
    ];
    for (const [name, end, left] of ends) {
      shows.clear(ROOM);
      work.hear(ROOM, web('1', { hold: 5 }), 1);
      seePage('1');
      work.hear(ROOM, web('2'), 1);
      // The window takes page 2 as it would in a show; until its picture comes, page 1 is what
      // stands.
      work.take(ROOM, '2');
      assert.deepEqual([onAir(), standing()], [['1', '2'], '1'], name);
      end();
      assert.deepEqual([onAir(), standing()], [left, undefined], name);
      assert.ok(shows.of(ROOM).played.has('1'), name);
    }
    // The last round left page 2 on air, on output 1. Page 3 comes on output 2, so page 2 has
    // nothing to wait for and goes at once.
    seePage('2');
    work.hear(ROOM, web('3'), 2);
    assert.deepEqual(onAir(), ['3'], 'it stands only where the next one comes');
  });

  it('that is seen stays when the desktop’s window can’t change it', ({ mock }) => {
    mock.timers.enable({ apis: ['setTimeout'] });
    const { work, onAir } = startWork();
    work.begin(ROOM, false);
    work.hear(ROOM, web('1'), 1);
    work.take(ROOM, '1');
    work.pageBegan('1', { url: 'https://a.example/', priority: 1 });
    // A new length for a page that is in the picture. No answer comes from the window in the 5
    // seconds that pass, and that must not count as a page that failed to open.
    work.hear(ROOM, web('1', { hold: 600 }), 1);
    mock.timers.tick(5000);
    assert.deepEqual(onAir(), ['1']);
    work.pageFailed('1', 'went off the screen by itself');
    assert.deepEqual(onAir(), []);
  });

  it('is given to the desktop’s window once, and not after it was taken out', () => {
    const { work, shows, onAir } = startWork();
    work.begin(ROOM, false);
    work.hear(ROOM, web('1'), 1);
    assert.deepEqual([work.take(ROOM, '1'), work.take(ROOM, '1')], [true, false]);
    // The third argument says that the window is a new one. What the old one took may never have
    // been opened, so it can be taken a second time.
    work.begin(ROOM, false, true);
    assert.ok(work.take(ROOM, '1'), 'the window before this one may not have opened it');
    // A new address makes the page one to be taken again, and taking it out of output 2 must not
    // withdraw that, since output 1 still has it.
    work.hear(ROOM, web('1', { url: 'https://b.example/' }), 'both');
    work.hear(ROOM, web('1', { animation: 'animate-out' }), 2);
    assert.ok(work.take(ROOM, '1'), 'it stays on the other output');
    work.hear(ROOM, web('1', { animation: 'animate-out' }), 1);
    work.hear(ROOM, web('2'), 1);
    shows.clear(ROOM);
    assert.ok(!work.take(ROOM, '2'));
    work.hear(ROOM, web('3'), 1);
    work.pageFailed('3', 'did not load');
    assert.deepEqual([onAir(), shows.tellOf(ROOM).desktop!.outcomes['3']!.says], [[], 'did not load']);
    assert.ok(!shows.tellOf(ROOM).played.some(([key]) => key === '3'), 'nobody has seen it');
  });

  it('comes also when its timeline is late, where a cut is left out', ({ mock }) => {
    mock.timers.enable({ apis: ['setTimeout'] });
    const { work, onAir } = startWork();
    work.begin(ROOM, true);
    // Both rows come a minute late. A page still makes sense then and is offered to the window,
    // while a cut at the wrong moment is not.
    for (const action of ['web', 'switcher']) work.hear(ROOM, web(action, { action, airedFor: 60_000 }), 1);
    mock.timers.tick(1000);
    assert.deepEqual([onAir(), work.take(ROOM, 'web'), work.take(ROOM, 'switcher')], [['web'], true, false]);
  });
});

it('a clip stays as long as its file is, and no other that was played in its place meanwhile', async () => {
  const { shows, pages, connect } = startShows();
  const { page } = connect();
  const hold = () => shows.of(ROOM).air.get('c')!.command.hold;
  shows.hear(ROOM, clip('c'), 1);
  // This promise gives 5 after 20 milliseconds, so the length of the first file arrives when the
  // key already plays another one. Held against the key alone, it would cut the new clip short.
  const before = shows.measured(ROOM, 'c', setTimeout(20, 5));
  shows.hear(ROOM, clip('c', { path: 'b.mp4' }), 1);
  const next = shows.measured(ROOM, 'c', Promise.resolve(20));
  // The first picture changes the item on air while its file is being measured, and the length has
  // to reach it all the same.
  pages.began(page, { itemId: 'c', now: 0, since: 1000, trimStart: 0 });
  // The right length is awaited first and the outdated one after it; the second check shows that
  // the late one didn't overwrite it.
  await next;
  assert.equal(hold(), 20, 'also when it had just begun');
  await before;
  assert.equal(hold(), 20);
});

describe('a cut', () => {
  const cut = (itemId: string): GraphicCommand => ({
    itemId,
    template: '',
    action: 'switcher',
    animation: 'animate-in',
  });

  it('isn’t started twice, and says so when its moment has passed', () => {
    const { shows } = startShows();
    const work = new DesktopWork(
      shows,
      () => ROOM,
      () => 'switcher',
    );
    const outcome = (row: string) => shows.of(ROOM).desktop!.outcomes[row]?.state;
    work.begin(ROOM, true);
    work.hear(ROOM, cut('1'), 1);
    work.hear(ROOM, { ...cut('1'), animation: 'animate-out' }, 1);
    // Pressed, taken back and pressed again before the window took it: that makes one cut to take,
    // not two.
    work.hear(ROOM, cut('1'), 1);
    assert.ok(work.take(ROOM, '1'));
    work.hear(ROOM, cut('1'), 1);
    assert.ok(!work.take(ROOM, '1'), 'it is under way');
    work.tell(ROOM, '1', { state: 'building' });
    work.begin(ROOM, false);
    assert.equal(outcome('1'), 'building', 'the mode changes nothing that is under way');
    // A window that is gone can't finish its cut, so one that was being built is told as failed
    // and the row can be pressed again.
    work.begin(ROOM, true, true);
    assert.equal(outcome('1'), 'failed', 'its window has gone');
    for (const row of ['1', '2']) {
      work.hear(ROOM, cut(row), 1);
      assert.ok(work.take(ROOM, row));
    }
    // Pressed while the first cut is under way, each row waits for that to finish. Taking row 2
    // back withdraws the waiting press, not the cut that runs.
    for (const row of ['1', '2']) work.hear(ROOM, cut(row), 1);
    work.hear(ROOM, { ...cut('2'), animation: 'animate-out' }, 1);
    work.tell(ROOM, '1', { state: 'building' });
    for (const row of ['1', '2']) work.tell(ROOM, row, { state: 'sent' });
    assert.deepEqual(
      [work.take(ROOM, '1'), work.take(ROOM, '2')],
      [true, false],
      'both were pressed again after the other, and one was taken back',
    );
    work.tell(ROOM, '1', { state: 'sent' });
    work.hear(ROOM, cut('1'), 1);
    // A cut happens at one moment and leaves nothing standing, so it can be taken by the window
    // but isn't on air.
    assert.deepEqual([work.take(ROOM, '1'), shows.of(ROOM).air.size], [true, 0]);

    shows.startTimeline(ROOM, 'quay');
    const step = {
      group: 'quay',
      run: shows.of(ROOM).runs.quay!.id,
      due: [],
      missed: ['2'],
      late: ['2'],
      isOver: false,
    };
    work.leaveOut(ROOM, step);
    shows.stepTimeline(ROOM, step);
    work.hear(ROOM, cut('2'), 1);
    // The same step arrives again, as from another controller. It was handled before the cut was
    // played by hand, so it must not mark that cut as left out.
    work.leaveOut(ROOM, step);
    assert.equal(outcome('2'), undefined, 'somebody has played it by hand since');
  });
});

it('what has a length is taken out, in thousands of shows at once, also after one of them failed', async () => {
  const ended = new Set<string>();
  let hasFailed = false;
  const end = (room: string) => {
    // The first end that comes throws and isn't counted. If it were that of a team, the loop below
    // would wait for a room that never gets added.
    if (hasFailed) return void ended.add(room);
    hasFailed = true;
    throw new Error('The database could not be read');
  };
  const io = { of: () => ({ adapter: { rooms: new Map() } }) } as unknown as HubServer;
  const shows = new Shows(io, end, new Bounds());
  // Aired for ever, it is over from the beginning, so its end is the one that throws and the 2000
  // teams after it are all counted.
  shows.hear('user_1', graphic('since ever', { hold: 1, airedFor: Number.POSITIVE_INFINITY }), 1);
  for (let team = 0; team < 2000; team++) {
    shows.hear(`team_${team}`, graphic('stays'), 1);
    // The lengths run from 0.01 to 0.07 seconds, so many shows are due at the same moment and
    // others just after.
    shows.hear(`team_${team}`, graphic('goes', { hold: (1 + (team % 7)) / 100 }), 1);
  }
  while (ended.size < 2000) await setTimeout(10);
  assert.deepEqual([...shows.of('team_1999').air.keys()], ['stays']);
});

describe('a timeline', () => {
  const step = (run: string, due: string[], isOver = false) => ({
    group: 'talk',
    run,
    due,
    missed: [],
    late: [],
    isOver,
  });

  it('gives each row to one controller, and plays nothing once it was stopped', () => {
    const { shows } = startShows();
    shows.startTimeline(ROOM, 'talk');
    const run = shows.of(ROOM).runs.talk!.id;
    assert.deepEqual(shows.stepTimeline(ROOM, step(run, ['1', '2'])), ['1', '2']);
    // A second controller reports the rows that the first was given and one more. It gets just
    // '3', so no row is played twice.
    assert.deepEqual(shows.stepTimeline(ROOM, step(run, ['1', '2', '3'], true)), ['3']);
    assert.deepEqual(shows.stepTimeline(ROOM, step(run, [], true)), []);
    // The run is over as far as its steps go, but a row that was given out may still be played
    // until somebody else plays it or the timeline is stopped.
    assert.ok(shows.mayPlay(ROOM, run, graphic('3')), 'its last row is still on its way');
    shows.hear(ROOM, graphic('3'), 1);
    assert.ok(!shows.mayPlay(ROOM, run, graphic('3')), 'somebody else has played it');
    shows.stopTimeline(ROOM, 'talk');
    assert.ok(!shows.mayPlay(ROOM, run, graphic('1')));
    shows.startTimeline(ROOM, 'talk');
    // The restarted timeline has a new run, so a controller that still counts in the old one gets
    // nothing to play.
    assert.deepEqual(shows.stepTimeline(ROOM, step(run, ['1'])), []);
  });
});

it('a server that began anew joins what a controller remembers with what happened since', () => {
  const before = startShows();
  for (const command of [graphic('a'), graphic('b'), graphic('c'), clip('old')]) before.shows.hear(ROOM, command, 1);
  before.shows.startTimeline(ROOM, 'talk');
  /** All of it was a minute ago. */
  const memory = () => ({ ...before.shows.tellOf(ROOM), now: performance.now() + 60_000 });
  // This server knows nothing of the earlier show. What it hears before the join is newer than the
  // memory and has to win over it.
  const { shows, onAir } = startShows({ hasRunFor: 0 });
  shows.hear(ROOM, out('b'), 1);
  shows.hear(ROOM, graphic('d'), 1);
  shows.hear(ROOM, clip('new', { replaceAllOnReady: true }), 1);
  shows.join(ROOM, memory());
  // Graphic b was taken out since, and the old clip was replaced by a newer one that the memory
  // doesn't know, so neither returns. The others stand in the order in which they were told.
  assert.deepEqual(onAir(), ['a', 'c', 'd', 'new']);
  shows.hear(ROOM, stopCommand('new'), 1);
  shows.join(ROOM, memory());
  assert.deepEqual(onAir(), ['a', 'c', 'd'], 'another controller changes nothing');
  assert.deepEqual(Object.keys(shows.of(ROOM).runs), ['talk']);
  // Clearing is a decision too: a controller that joins afterwards must not bring the show back.
  shows.clear(ROOM);
  shows.join(ROOM, memory());
  assert.deepEqual([onAir(), shows.of(ROOM).runs], [[], {}]);

  const item = { command: clip(''), outputs: [1], since: 0 };
  // The page dates the graphic once before and once after the -30,000 of the memory. The picture
  // has to come from the memory in both cases, whichever time is the earlier.
  for (const since of [-60_000, 0]) {
    const late = startShows({ hasRunFor: 0 });
    late.pages.shown(late.connect().page, [{ command: graphic('a'), since }]);
    const item = { command: graphic('a', { picture: 'data:' }), outputs: [1] as const, since: -30_000 };
    late.shows.join(ROOM, { ...memory(), now: performance.now(), items: [['a', item]] });
    assert.equal(late.shows.of(ROOM).air.get('a')!.command.picture, 'data:', 'pages tell no pictures');
  }

  // Each item takes its key as itemId and is kept where itemOf gives that same key back. For ' a '
  // and the empty key it doesn't, so a command could never reach them.
  const odd = rememberedShow({ now: 0, items: [' a ', '', 'c'].map((key) => [key, item]) });
  assert.deepEqual(
    odd!.items.map(([key]) => key),
    ['c'],
    'no command could take the others out',
  );
});

it('of more small graphics than a show may have, those that stay keep their words', () => {
  const { shows } = startShows({ bounds: new Bounds() });
  for (let item = 0; item < 150; item++) shows.hear(ROOM, graphic(`${item}`, { f0: 'Ada' }), 1);
  const words = [...shows.of(ROOM).air.values()].map(({ command }) => command.f0);
  // All 150 are small, so it is their number that is cut, to 100. Those that stay must not lose
  // their text as if they were too large.
  assert.deepEqual(words, Array(100).fill('Ada'));
});

it('strangers can’t fill the memory, and what they play still ends', () => {
  const { shows, onAir } = startShows({ bounds: new Bounds() });
  shows.hear(ROOM, graphic('first', { hold: 60 }), 1);
  // Together 1.5 billion characters of text, so both the number of graphics and their total size
  // have to be held down while they arrive, not afterwards.
  for (let item = 0; item < 3000; item++) shows.hear(ROOM, graphic(`${item}`, { f0: 'x'.repeat(500_000) }), 1);
  shows.hear(ROOM, graphic('last', { hold: 5, picture: 'x'.repeat(5_000_000) }), 1);
  const { air } = shows.of(ROOM);
  assert.ok(air.size <= 100 && JSON.stringify([...air]).length < 1_500_000);
  assert.deepEqual([onAir()[0], onAir().at(-1)], ['first', 'last']);
  // Its picture alone is larger than the whole show may be. The graphic is kept with its hold all
  // the same, as without that it would never end.
  assert.equal(air.get('last')!.command.hold, 5);

  // Five times the longest name that a timeline may have, so no run is begun.
  shows.startTimeline(ROOM, 'x'.repeat(1000));
  assert.deepEqual(shows.of(ROOM).runs, {});
  shows.startTimeline(ROOM, 'talk');
  const run = shows.of(ROOM).runs.talk!.id;
  const missed = Array.from({ length: 1_000_000 }, (_, row) => `row ${row}`);
  // Each step starts further on in the million rows, so cutting the single list isn't enough: what
  // the steps add up to has to stay within bounds too.
  for (const from of [0, 400_000, 800_000]) {
    shows.stepTimeline(ROOM, timelineStep({ group: 'talk', run, missed: missed.slice(from), due: missed }));
  }
  assert.ok(JSON.stringify(shows.tellOf(ROOM).runs).length < 200_000);
});
