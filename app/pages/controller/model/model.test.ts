/*
 * Holds the controller's model to its rules by feeding it made-up rows and scenes and comparing
 * the words, orders and commands that come out. Most cases go one way: rows are made, played into
 * an air through the same `afterCommand` that follows real commands, aimed, and then read through
 * the deck, the news or the list of changes. Times are plain numbers given by the cases, so
 * nothing waits for a clock. The aim is worked out when a scene is built; a case that changes a
 * scene afterwards keeps the old aim unless it asks for a new one, and several cases rest on that.
 */
import assert from 'node:assert/strict';
import { describe, it } from 'node:test';
import { type Air, afterCommand, endOf, type OnAir, without } from '../../../shared/air.ts';
import { dataOf, keyOfField } from '../../../shared/commandData.ts';
import { withFormerValues } from '../../../shared/formerValues.ts';
import { type GraphicCommand, PICTURE } from '../../../shared/protocol.ts';
import { CLIP_TEMPLATE, INFO_TEMPLATE } from '../../../shared/rundown.ts';
import type { DesktopRows } from '../../../shared/show.ts';
import type { SwitcherCapabilities } from '../../../shared/switchers.ts';
import { clock, readClock } from '../../shared/time.ts';
import { aimAt, aimedAnew, NO_AIM } from './aim.ts';
import { find } from './buckets.ts';
import { changesOf, commandFor, type Look, outputsFor } from './command.ts';
import { type Cut, meantBy, rowOfCut, sameOn } from './cut.ts';
import { deckOf } from './deck.ts';
import { commandOf, type KeyPress, pressOf } from './keys.ts';
import { wordsOn } from './names.ts';
import { newsOf, selectedIn } from './news.ts';
import { newPage } from './page.ts';
import { groupOf, linesOf, orderAfterMove, orderAfterReturn, orderAfterStep, type Row } from './rundown.ts';
import { type Scene, titleIn } from './scene.ts';
import { tallyOf } from './tally.ts';
import { fieldsOf, initialValues, type Template } from './templates.ts';
import { dueRows, isMissed, nextMoment } from './timeline.ts';
import { textOf } from './values.ts';

/**
 * One look for all cases, used both to build a command and to compare a row with it, so that the
 * look itself adds no differences.
 */
const LOOK: Look = { colors: null, standardLogoWhiteUrl: null, standardLogoRgbUrl: null, lift: 0 };

/**
 * The plainest template: no descriptor, two text fields, and the same default placement that `row`
 * gives. The cast allows it to leave out what these cases don't need.
 */
const lowerThird = {
  name: 'Lower third',
  filename: 'RU3/RU3.html',
  fields: ['f0', 'f1'],
  defaultValues: {},
  defaultPlacement: '70,70,bottom-left',
  templateDescriptor: null,
} as unknown as Template;

/**
 * Rows share one template, place and output unless told otherwise, so two of them stand in each
 * other's way: that is why so many cases expect "2 in, 1 out". `more` is spread last and wins over
 * everything here, the id included.
 */
function row(id: number, more: Partial<Row> = {}): Row {
  const base = { template: lowerThird.filename, placement: '70,70,bottom-left', renderTarget: 1, duration: 0 } as const;
  return { id, ...base, fields: 'f0,f1', bucketId: null, f0: `Guest ${id}`, f1: '', rowName: `Guest ${id}`, ...more };
}

/**
 * Puts rows on air by replaying commands at time 0, in the order of `onAir`, so the last id is the
 * one played last. Each id must belong to a given row, or building the scene throws. Every row is
 * played with the lower third as its template, whatever its own is; cases that depend on another
 * template build their air or templates themselves.
 */
function scene(rows: Row[], { onAir = [], ...more }: Partial<Scene> & { onAir?: number[] } = {}): Scene {
  const templates = new Map([[lowerThird.filename, lowerThird]]);
  let air: Air = new Map();
  for (const id of onAir) {
    const played = rows.find((each) => each.id === id)!;
    // A command without `animation` only changes what is on air already, so without this the air
    // would stay empty.
    air = afterCommand(
      air,
      { ...commandFor(played, lowerThird, LOOK), animation: 'animate-in' },
      played.renderTarget,
      0,
    );
  }
  // What a case gives in `more` replaces these quiet defaults, also the air that was just built.
  const state: Scene = {
    rows,
    templates,
    faults: new Map(),
    air,
    look: LOOK,
    runs: {},
    contact: true,
    pictures: {},
    music: {},
    selected: null,
    picked: false,
    fresh: null,
    started: null,
    current: null,
    aim: NO_AIM,
    played: {},
    ended: {},
    desktop: null,
    switchers: null,
    ...more,
  };
  // Aimed last, when rows, air and selection are settled. An `aim` given by a case is therefore
  // what `aimAt` starts from, not what the scene ends with.
  return { ...state, aim: aimAt(state, 0) };
}

describe('the rundown', () => {
  // The group's rows 2 and 4 are kept apart by row 3 on purpose: stored order and shown order
  // differ.
  const rows = [row(1), row(2, { bucketId: 'g', startOffset: 3, duration: 5 }), row(3), row(4, { bucketId: 'g' })];

  it('shows a group where its first row stands, and counts rows as they are shown', () => {
    const shown = linesOf(rows).map((line) => (line.kind === 'group' ? 'group' : `${line.number}:${line.row.id}`));
    // Read as number and id. Row 4 moves up to its group and becomes number 3, row 3 becomes
    // number 4, and the group's own line takes no number.
    assert.deepEqual(shown, ['1:1', 'group', '2:2', '3:4', '4:3']);
    // Row 2 starts at 3 and lasts 5, so it ends at 8; row 4 has neither offset nor length and adds
    // nothing.
    assert.equal(groupOf(rows, 'g').length, 8);
  });

  it('moves rows past whole groups, and rows of a group only within it', () => {
    // The order as shown: 1, 2, 4, 3. Mind that `rows[2]` is row 3 and `rows[3]` is row 4.
    const order = [rows[0]!, rows[1]!, rows[3]!, rows[2]!];
    // One step takes row 1 past both rows of the group, since landing between them would tear the
    // group apart. The next line does the same upwards with row 3.
    assert.deepEqual(orderAfterStep(order, [rows[0]!], 1), [2, 4, 1, 3]);
    assert.deepEqual(orderAfterStep(order, [rows[2]!], -1), [1, 3, 2, 4]);
    assert.deepEqual(orderAfterStep(order, [rows[3]!], -1), [1, 4, 2, 3]);
    // Row 4 is the last of its group and row 1 the first of the rundown. A step that leads nowhere
    // gives null, not an unchanged order.
    assert.equal(orderAfterStep(order, [rows[3]!], 1), null);
    assert.equal(orderAfterStep(order, [rows[0]!], -1), null);
    // With null as the target the rows go to the end, and keep their order among themselves.
    assert.deepEqual(orderAfterMove(order, new Set([1, 3]), null), [2, 4, 1, 3]);
    const since = [5, 3, 2, 6, 1].map((id) => row(id));
    // Undoing a move when others have moved rows since: 2 and 3 are taken out, which leaves 5, 6,
    // 1, and go back behind 1, their neighbour in the former order. Row 6, unknown to that order,
    // stays where it is. Row 1 had nobody before it, so in the next line it returns to the front.
    assert.deepEqual(orderAfterReturn(since, new Set([2, 3]), [1, 2, 3, 4, 5]), [5, 6, 1, 2, 3]);
    assert.deepEqual(orderAfterReturn(since, new Set([1]), [1, 2, 3, 4, 5]), [1, 5, 3, 2, 6]);
  });
});

describe('a graphic of somebody else', () => {
  const player = { type: 'object', properties: { number: { type: 'integer' }, name: { type: 'string' } } };
  // `duration` and `position` are named like things the controller has a meaning for, which is the
  // point: the type in the schema has to decide, not the name. Between them the properties cover
  // numbers, a choice, lists of objects, lists of text and objects within objects.
  const properties = {
    duration: { type: 'number' },
    position: { type: 'string', enum: ['left', 'right'] },
    font: { type: 'string' },
    colors: { type: 'object', properties: { plate: { type: 'string', default: 'navy' } } },
    players: { type: 'array', items: player },
    lines: { type: 'array', items: { type: 'string' } },
    goals: { type: 'integer' },
    home: {
      type: 'object',
      title: 'Home',
      properties: {
        name: { type: 'string', title: 'Name', default: 'Reds' },
        kit: { type: 'object', properties: { number: { type: 'integer', title: 'Shirt' } } },
        code: { type: 'string', hidden: true, default: 'r' },
      },
      required: true,
    },
  };
  // `colors` and `home` are missing from `fields`; their parts have to be found through the
  // schema.
  const lineUp = {
    ...lowerThird,
    fields: ['duration', 'position', 'font', 'players', 'lines', 'goals'],
    defaultValues: { duration: 90, position: 'left', players: [{ number: 1, name: 'Ada' }] },
    templateDescriptor: { format: 'ograf-v1', schema: { type: 'object', properties } },
  } as unknown as Template;
  // Gives what a graphic would receive for a new row with some values changed. The way through
  // JSON drops keys that are undefined, as sending would, so a shirt number nobody has typed shows
  // up as an empty `kit`.
  const given = (more: Partial<Row> = {}) => {
    const { placement: _, ...data } = dataOf(commandFor(row(1, { ...initialValues(lineUp), ...more }), lineUp, LOOK));
    return JSON.parse(JSON.stringify(data));
  };

  it('gets values of the kinds that its manifest names, whatever its fields are called', () => {
    const logos = { standardLogoWhiteUrl: null, standardLogoRgbUrl: null };
    // What an untouched row sends. Empty text stays an empty string and an empty list a list, but
    // an empty number becomes null. The hidden `code` goes along too, though no operator sees it.
    const start = {
      ...logos,
      duration: 90,
      position: 'left',
      font: '',
      players: [{ number: 1, name: 'Ada' }],
      lines: [],
      goals: null, // its page leaves that out, in place of keeping what was there
      colors: { plate: 'navy' },
      home: { name: 'Reds', kit: {}, code: 'r' },
    };
    assert.deepEqual(given(), start);
    // Lists are typed one item to a line, with the parts of an object between bars. Empty lines
    // count for nothing, and the missing number before Cleo is left out of her object.
    // `field:duration` is the graphic's own value, while the bare `duration` is the row's length
    // on air: 45 arrives in the data and 5 does not.
    const typed = {
      players: '7 | Bea\n\n | Cleo',
      lines: 'One\nTwo\n',
      goals: '2',
      'field:duration': '45',
      duration: 5,
    };
    const players = [{ number: 7, name: 'Bea' }, { name: 'Cleo' }];
    assert.deepEqual(given(typed), { ...start, duration: 45, players, lines: ['One', 'Two'], goals: 2 });
  });

  it('has a field for each part of its objects, which go on air whole', () => {
    // A path longer than one step is a part of an object. Its label joins the titles on the way
    // down, with the bare property name wherever a title is missing, as for `colors` and `kit`.
    const parts = fieldsOf(lineUp).filter(({ path }) => path.length > 1);
    assert.deepEqual(
      parts.map(({ label, initial }) => [label, initial]),
      [
        ['colors: plate', 'navy'],
        ['Home: Name', 'Reds'],
        ['Home: kit: Shirt', ''],
        ['Home: code', 'r'],
      ],
    );
    const before = row(1, initialValues(lineUp));
    // A part is kept in the row under its path, joined with slashes. The typed "7" must come out
    // as the number 7, inside a `home` that is otherwise whole.
    const after = { ...before, 'home/kit/number': '7' };
    assert.deepEqual(given(after).home, { name: 'Reds', kit: { number: 7 }, code: 'r' });
    // Null under a part's key means that nothing is typed there, so the name from the whole object
    // shows through again, and not the default "Reds".
    const takenBack = { home: { name: 'Blues' }, 'home/name': null };
    assert.equal(given(takenBack).home.name, 'Blues');
    // Only what the comparison and the wording read of an item on air, hence the cast.
    const onAir = { command: commandFor(before, lineUp, LOOK), outputs: [1], since: 0 } as unknown as OnAir;
    // The change is told for the part that was touched and not for `home` as a whole. `was` is
    // empty because no number had been sent.
    assert.deepEqual(changesOf(after, lineUp, onAir, LOOK), [
      { name: 'home/kit/number', label: 'Home: kit: Shirt', was: '' },
    ]);
    // A row must read the same from the command that is on air as from its own values. The hidden
    // "r" is no word to show, and neither are the length 90 and the choice "left".
    for (const words of [wordsOn(before, lineUp, onAir.command), wordsOn(before, lineUp)])
      assert.deepEqual(words, ['navy', '1 | Ada · Reds'], 'without what is hidden');
    // A row may hold a whole object without any keys for its parts; defaults fill what that object
    // leaves out. There is no way through JSON here, so strict comparison wants the undefined
    // `number` spelled out.
    const toldWhole = commandFor(row(1, { home: { name: 'Blues' } }), lineUp, LOOK);
    assert.deepEqual(toldWhole.home, { name: 'Blues', kit: { number: undefined }, code: 'r' });
  });

  it('gets colours as its manifest writes them, also those from before it was asked for their opacity', () => {
    // The two patterns differ in length and take small letters only, so what was typed has to be
    // fitted to each of them.
    const sheer = { type: 'string', gddType: 'color-rrggbbaa', pattern: '^#[0-9a-f]{8}$' };
    const solid = { type: 'string', gddType: 'color-rrggbb', pattern: '^#[0-9a-f]{6}$' };
    const schema = { properties: { sheer, solid } };
    const veil = { ...lowerThird, fields: ['sheer', 'solid'], templateDescriptor: { schema } } as unknown as Template;
    // Each line holds what was typed, then what the field with opacity gets, then the one without.
    // Opacity is cut off where it isn't wanted, a colour without it counts as fully opaque with
    // "ff", and an empty field gives null in both.
    for (const [typed, ...expected] of [
      ['#10203080', '#10203080', '#102030'],
      ['#A0B0C0', '#a0b0c0ff', '#a0b0c0'],
      ['', null, null],
    ]) {
      const told = commandFor(row(1, { sheer: typed, solid: typed }), veil, LOOK);
      assert.deepEqual([told.sheer, told.solid], expected);
    }
  });

  it('keeps fields with unlucky names apart, and what its lists hold', () => {
    // `constructor` is found on every plain JavaScript object, so a careless lookup would meet a
    // function there. `team.name` looks like the path to the name within `team`, and `sponsor` has
    // no schema to read at all.
    const text = { type: 'string' };
    const name = { type: 'object', properties: { first: text, last: text } };
    const driver = { type: 'object', properties: { name, points: { type: 'integer' }, laps: { type: 'array' } } };
    const schema = {
      properties: {
        constructor: text,
        team: { type: 'object', default: {}, properties: { name: { ...text, default: 'Reds' } } },
        'team.name': text,
        sponsor: null,
        drivers: { type: 'array', items: driver },
      },
    };
    // A nested object and a list within a list item are harder to write as text than the plain
    // players above.
    const drivers = [{ name: { first: 'Ada', last: 'Example' }, points: 25, laps: [81, 80] }];
    // The default "A-team" belongs to the field with the dot in its name. It must not slip into
    // `team`, whose own name stays "Reds".
    const standings = {
      ...lowerThird,
      fields: ['constructor', 'team.name', 'drivers'],
      defaultValues: { 'team.name': 'A-team', drivers },
      templateDescriptor: { schema },
    } as unknown as Template;
    const start = initialValues(standings);
    const told = commandFor(row(1, start), standings, LOOK);
    const { constructor: maker, team, 'team.name': dotted } = dataOf(told);
    assert.deepEqual([maker, team, dotted], ['', { name: 'Reds' }, 'A-team']);

    // Relies on `drivers` being the last field in the order that `fieldsOf` gives.
    const list = fieldsOf(standings).at(-1)!;
    // The drivers go from values to text and back, as if someone had opened the field and typed
    // nothing. `keyOfField` gives the key under which a row keeps a field whose name could be
    // mistaken for something else.
    const typed = { ...start, drivers: textOf(list, drivers), [keyOfField('constructor')]: 'Blues' };
    const changed = withFormerValues(commandFor(row(1, typed), standings, LOOK), told, 5);
    assert.deepEqual(dataOf(changed).drivers, drivers);
    // Only `constructor` has changed, from empty to "Blues", and its old value is noted with the 5
    // that was handed in. Had the drivers suffered on their way through text, they would be listed
    // here as well.
    assert.deepEqual(Object.entries(changed.formerValues!), [['constructor', [['', 5]]]]);
  });
});

describe('the air', () => {
  // A hold of 8 counts in seconds, while the times handed to `afterCommand` are milliseconds.
  const play = { itemId: '1', template: 't', hold: 8, animation: 'animate-in' as const };
  const stop = { itemId: '1', template: 't', animation: 'animate-out' as const };

  it('follows commands for each output, and takes one that comes twice once', () => {
    let air = afterCommand(new Map(), play, 'both', 1000);
    air = afterCommand(air, play, 'both', 1100);
    // 1000 + 8 × 1000 = 9000. The same command arriving again at 1100 must not start the time
    // anew, or the end would move to 9100.
    assert.equal(endOf(air.get('1')!), 9000);
    air = afterCommand(air, stop, 1, 2000);
    // Going out on one output leaves the item on the other; it disappears from the air once its
    // last output is gone.
    assert.deepEqual(air.get('1')!.outputs, [2]);
    assert.equal(afterCommand(air, stop, 'both', 2000).size, 0);
  });

  it('keeps what a change does not name, its length above all', () => {
    const before = afterCommand(new Map(), { ...play, f1: 'Keeper' }, 1, 1000);
    // A change is laid over what is there: `f0` is new, `f1` and the end at 9000 stay. Though it
    // is sent to both outputs, the item remains on output 1, because a change brings nothing in
    // anywhere.
    const item = afterCommand(before, { itemId: '1', template: 't', f0: 'Ada' }, 'both', 2000).get('1')!;
    assert.deepEqual([item.command.f0, item.command.f1, endOf(item), item.outputs], ['Ada', 'Keeper', 9000, [1]]);
  });

  it('gives another graphic of the same name its whole time', () => {
    const other = { ...play, template: 'other' };
    const air = afterCommand(afterCommand(new Map(), play, 'both', 1000), other, 1, 5000);
    // The same id with another template is a new graphic, so its time runs from 5000 to 13,000. It
    // was played on output 1 only, yet the item still counts as being on both.
    assert.deepEqual([endOf(air.get('1')!), air.get('1')!.outputs], [13_000, [1, 2]]);
    const { animation: _, ...loaded } = play;
    // Without an animation the former template is merely loaded in place of the other one, and so
    // nothing of this id is on air any more.
    assert.deepEqual(afterCommand(air, loaded, 'both', 6000).size, 0);
  });

  it('does not put a graphic on air that is only changed', () => {
    const { animation: _, ...change } = play;
    assert.equal(afterCommand(new Map(), change, 1, 0).size, 0);

    // Commands may come from callers that send numbers for names. Both are turned into strings, or
    // the item would not be found under "7".
    const foreign = { itemId: 7, template: 5, animation: 'animate-in' } as unknown as GraphicCommand;
    assert.equal(afterCommand(new Map(), foreign, 1, 0).get('7')?.command.template, '5');
  });

  it('tells what the screen does not show yet', () => {
    const played = row(1, { f1: 'Keeper', duration: 8 });
    const onAir = scene([played], { onAir: [1] }).air.get('1');
    // Directly after playing there must be nothing to tell; otherwise each row would look changed
    // as soon as it went on air.
    assert.deepEqual(changesOf(played, lowerThird, onAir, LOOK), []);
    const edited = { ...played, f1: 'Former keeper', renderTarget: 2 as const, duration: 0 };
    const changes = changesOf(edited, lowerThird, onAir, LOOK).map(({ label, was }) => `${label}: ${was}`);
    // What is listed is the state on air, not the new one: output 1 and eight seconds, although
    // the row now says output 2 and no length.
    assert.deepEqual(changes, ['Second line: Keeper', 'Output: 1', 'Length: 0:08']);
  });

  it('sends a change only to where the graphic still stands, once another took its place on one output', () => {
    const played = row(1, { renderTarget: 'both' });
    const { air } = scene([played], { onAir: [1] });
    // Leaves the graphic on output 2 alone, while its row still says both.
    const left = afterCommand(air, { itemId: '1', template: '', animation: 'animate-out' }, 1, 0).get('1')!;
    // That the graphic was pushed off output 1 is no edit of the row, so it isn't offered as a
    // change, and an update goes to output 2 alone. If the row names only output 1, where the
    // graphic no longer stands, the row's own output is used.
    assert.deepEqual(changesOf(played, lowerThird, left, LOOK), []);
    assert.deepEqual(outputsFor(played, left), [2]);
    assert.deepEqual(outputsFor({ ...played, renderTarget: 1 }, left), [1]);
  });
});

describe('the bottom row', () => {
  // Row 3 names a template that no scene here knows, so it can't be played and has to be passed
  // over.
  const rows = [row(1), row(2), row(3, { template: 'gone.html' }), row(4)];
  // For scenes whose templates were exchanged after they were built: their aim was found with the
  // old ones.
  const aimed = (state: Scene) => ({ ...state, aim: aimAt(state, 0) });
  // The first word is the key's state: "go" marks the step on offer, "on" a key that works, "off"
  // one that doesn't and says why.
  const says = (state: Scene) => {
    const deck = deckOf(state);
    return [deck.in, deck.out, deck.next].map((key) => `${key.state} ${key.says}`);
  };

  it('says what each key will do, and offers the next step', () => {
    // Each case expects the words of In, Out and Next, in this order. Without a pick, Next goes on
    // from the row played last: with 2 as the current row it offers 4, as row 3 is broken. A row
    // picked by hand and not yet on air comes first, even if it lies further down.
    const cases: [string, Scene, string[]][] = [
      [
        'nothing on air',
        scene(rows, { selected: '1' }),
        ['go 1 Guest 1 on 1', 'off Nothing on air', 'on 2 Guest 2 on 1'],
      ],
      [
        'a long name leaves room for the outputs',
        scene([row(1, { rowName: 'Maximiliane von Hohenstein-Schwarzenberg', renderTarget: 'both' })], {
          selected: '1',
        }),
        ['go 1 Maximiliane von Hohenstein-S… on 1 and 2', 'off Nothing on air', 'off End of the rundown'],
      ],
      [
        'the selected one is on air',
        scene(rows, { selected: '1', current: '1', onAir: [1] }),
        ['off 1 is on air', 'on 1 Guest 1', 'go 2 in, 1 out'],
      ],
      [
        'its time was over',
        scene(rows, { selected: '1', current: '1' }),
        ['on 1 Guest 1 on 1', 'off Nothing on air', 'go 2 Guest 2 on 1'],
      ],
      [
        'another one was picked meanwhile',
        scene(rows, { selected: '4', picked: true, current: '1', onAir: [1] }),
        ['go 4 in, 1 out', 'on 1 Guest 1', 'on 4 in, 1 out'],
      ],
      [
        'a note was picked meanwhile',
        scene([row(1), row(2, { template: INFO_TEMPLATE }), row(3), row(4)], {
          selected: '2',
          picked: true,
          current: '4',
          onAir: [4],
        }),
        ['off A note has no graphic', 'on 4 Guest 4', 'go 3 in, 4 out'],
      ],
      [
        'a timeline went on while the selection stood',
        scene(rows, { selected: '1', current: '2', onAir: [2] }),
        ['go 1 in, 2 out', 'on 2 Guest 2', 'on 4 in, 2 out'],
      ],
      [
        'a broken row',
        scene(rows, { selected: '3' }),
        ['off 3 Guest 3: no template', 'off Nothing on air', 'go 4 Guest 4 on 1'],
      ],
    ];
    for (const [name, state, expected] of cases) assert.deepEqual(says(state), expected, name);

    const group = [row(1, { bucketId: 'g', duration: 4 }), row(2, { bucketId: 'g', startOffset: 6, duration: 4 })];
    // The run has played row 1 and still has row 2 to come. Choosing the group by hand therefore
    // makes Next offer 2, ahead of its time.
    const chosen = { selected: 'group:g', picked: true, runs: { g: { id: 'run', startedAt: 0, played: ['1'] } } };
    assert.equal(scene(group, chosen).aim.next, '2', 'whoever chooses a running timeline can be ahead of it');
    // Numbers follow the place and not the id: the group stands third, between row 9 and row 3.
    const rundown = [row(8), row(9), ...group, row(3)];
    const nextOf = (more: Parameters<typeof scene>[1]) =>
      scene(rundown, { started: 'g', current: '8', ...more }).aim.next;
    // Whoever started the timeline leaves its rows to it, so Next points behind the group, at 3.
    // Picking a guest who is on air already changes nothing, but picking row 9, which isn't, puts
    // it first.
    assert.equal(nextOf({ selected: 'group:g' }), '3', 'whoever has started it is past it, also when it has run out');
    assert.equal(nextOf({ selected: '1', picked: true, onAir: [1] }), '3', 'looking at a guest changes nothing');
    assert.equal(nextOf({ selected: '9', picked: true, onAir: [1] }), '9', 'what is prepared comes first');

    const ended = { title: '', since: 5, isOver: true };
    // The run is gone and both of its rows have ended. A new aim has to skip them and land on 3,
    // not return to the group that is still selected.
    const ranOut = { ...scene(rundown, chosen), runs: {}, ended: { 1: ended, 2: ended } };
    assert.equal(aimedAnew(ranOut, 'next', 9).next, '3', 'nobody who had his turn since comes again');
  });

  it('finds a template by its whole name before others that begin so', () => {
    const named = (name: string) => ({ ...lowerThird, name }) as Template;
    // Capitals and the blank at the end don't matter. The whole name comes first, then names that
    // begin with the words, then those that merely contain them.
    const found = find(['Clock, round', 'Match clock', 'Clock'].map(named), 'clock ');
    assert.deepEqual(
      found.map(({ name }) => name),
      ['Clock', 'Clock, round', 'Match clock'],
    );
  });

  it('knows by name what was played from outside, also after it has failed', () => {
    // No row and no template stand behind this item, so the last part of the clip's path, written
    // with backslashes, has to serve as its name.
    const played = { itemId: 'x', template: '', ndiVideo: { action: 'play', path: 'C:\\Clips\\tide.mov' } } as const;
    const state = { ...scene([]), air: afterCommand(new Map(), played, 1, 0) };
    assert.equal(titleIn(state, 'x'), 'tide.mov');
    // Once the item has left the air its path is gone with it; the title noted in `ended` is what
    // remains to name it.
    const ended = { x: { title: 'tide.mov', since: 0, isOver: false } };
    assert.equal(titleIn({ ...state, air: new Map(), ended }, 'x'), 'tide.mov');
  });

  it('asks for what a new graphic has to say, and never plays an example', () => {
    // An example shows what could be typed, and is no default. If it became the value, "First
    // item" could go on air unnoticed.
    const schema = { required: ['f0'], properties: { f0: { title: 'Items', examples: ['First item'] } } };
    const ticker = { ...lowerThird, name: 'Ticker', defaultValues: { f0: '', f1: 'Latest' } } as Template;
    ticker.templateDescriptor = { format: 'ograf-v1', schema };
    // Without a row name the template's name has to stand in, which is where "Ticker" in the key's
    // words comes from.
    const added = row(1, { ...initialValues(ticker), rowName: null });
    assert.deepEqual([added.f0, added.f1], ['', 'Latest']);
    const state = { ...scene([added], { selected: '1' }), templates: new Map([[ticker.filename, ticker]]) };
    // The required field is empty, so the key refuses and asks for it by its title, in small
    // letters.
    assert.equal(deckOf(state).in.says, 'No items yet: Ticker');
  });

  it('lets only those leave that stand in the way, or whose time is up with the next one', () => {
    const [bottom, top] = [{ placement: '70,2,bottom-left' }, { placement: '70,70,top-right' }];
    const title = { ...lowerThird, filename: 'Start.html', isLivinghold: true } as Template;
    // Plays the given rows in turn and asks what Next would do with one more at the usual place.
    // That row has the id 9 but is called by its position, so after two rows it is number 3. The
    // template is added after the scene is built, hence the second aiming.
    const next = (...played: Partial<Row>[]) => {
      const shown = played.map((more, at) => row(at + 1, more));
      const coming = row(9);
      const onAir = shown.map(({ id }) => id);
      const state = scene([...shown, coming], { onAir, current: String(onAir.at(-1)), selected: '1', picked: true });
      return deckOf(aimed({ ...state, templates: new Map(state.templates).set(title.filename, title) })).next.says;
    };
    // Row 1 stands where the new one goes and leaves. The ticker was played last, yet it doesn't
    // overlap and has no length, so it stays.
    assert.equal(next({}, bottom), '3 in, 1 out', 'the ticker was played last, and stays');
    assert.equal(next(bottom, top), '3 Guest 9 on 1');
    // The row at the top is in nobody's way, but it has a length and was played last, so Next ends
    // it. On the other output, as in the next line, even a length doesn't make it leave.
    assert.equal(next(bottom, { ...top, duration: 8 }), '3 in, 2 out');
    assert.equal(next({ renderTarget: 2, duration: 8 }), '2 Guest 9 on 1', 'on the other output');
    // A row on both outputs makes room on the shared one alone, and the words say so.
    assert.equal(next({ renderTarget: 'both' }), '2 in, 1 on 1 out');
    assert.equal(next({ template: title.filename }), '2 Guest 9 on 1', 'it lies behind');
    const over = scene([row(1), row(2, bottom), row(3, { template: title.filename })], {
      onAir: [1, 2],
      selected: '3',
    });
    over.templates = new Map(over.templates).set(title.filename, title);
    // The same template the other way round: it comes last, fills the frame and covers both rows,
    // but makes neither of them leave.
    assert.equal(deckOf(over).in.says, '3 in over 1 and 2');
    // A caller may play a graphic without saying where. It counts as standing at its template's
    // default placement, which is that of row 2, and so it is replaced. No row has its id, so it
    // is called by its title instead of a number.
    const { placement: _, ...unplaced } = { ...scene([row(1)], { onAir: [1] }).air.get('1')!.command, itemId: 'api' };
    const air = afterCommand(new Map(), unplaced, 1, 0);
    assert.equal(deckOf(scene([row(2)], { air, selected: '2' })).in.says, '1 in, Guest 1 out', 'a caller played it');
  });

  it('lets a large graphic make room for those that would stand on it, from whatever corner they are placed', () => {
    // The graphic's size is read from the property that `position` names: 400 wide and 300 high.
    const schema = { properties: { placement: { v_width: 400, v_height: 300 } } };
    const position = { mode: 'graphic-data', property: 'placement' };
    const tall = { ...lowerThird, filename: 'Tall', templateDescriptor: { schema, position } } as unknown as Template;
    const says = (placement: string) => {
      // The blanks within the placement are meant and must not disturb its reading. Placed 50
      // above the bottom edge, the graphic reaches up to 50 + 300 = 350.
      const rows = [row(1, { template: 'Tall', placement: '70, 50, bottom-left' }), row(2, { placement })];
      const state = scene(rows, { onAir: [1], selected: '2' });
      return deckOf({ ...state, templates: new Map(state.templates).set('Tall', tall) }).in.says;
    };
    // Counted from the bottom left, 240 lies below the top edge at 350 and collides, while 360 in
    // the second list just clears it. The other corners and the centre are counted from other
    // points, and each has one placement that collides and one that doesn't.
    for (const on of ['70,240,bottom-left', '70,700,top-left', '1480,100,bottom-right', '-700,400,center'])
      assert.equal(says(on), '2 in, 1 out', on);
    for (const beside of ['70,360,bottom-left', '70,660,top-left', '1380,100,bottom-right', '0,400,center'])
      assert.equal(says(beside), '2 Guest 2 on 1', beside);
  });

  it('leaves graphics of others on air beside each other, and says that one may cover the other', () => {
    // Such graphics place themselves, so the placement in the row says nothing about where they
    // are to be seen.
    const position = { mode: 'instance-transform', property: null };
    const guest = (filename: string) => ({ ...lowerThird, filename, templateDescriptor: { position } }) as Template;
    const templates = [guest('bug'), guest('strap'), lowerThird];
    const says = (shown: string, template: string) => {
      const placement = '0,0,top-left'; // as they were drawn, wherever that is
      const rows = [row(1, { template: shown, placement }), row(2, { template, placement })];
      const known = new Map(templates.map((each) => [each.filename, each]));
      let air: Air = new Map();
      // Played by hand, because `scene` would play the row with the lower third's template.
      air = afterCommand(air, { ...commandFor(rows[0]!, known.get(shown), LOOK), animation: 'animate-in' }, 1, 0);
      return deckOf({ ...scene(rows, { selected: '2' }), air, templates: known }).in.says;
    };
    // Whether two of them really overlap can't be known, so the first stays and the key says
    // "over". The same template played twice surely takes the same place, so there the first one
    // leaves.
    assert.equal(says('bug', 'strap'), '2 in over 1');
    assert.equal(says('strap', 'strap'), '2 in, 1 out');
    assert.equal(says('bug', lowerThird.filename), '2 in over 1');
  });

  it('lets what fills the frame make room for its like alone', () => {
    const full = (filename: string, bucket_name: string) =>
      ({ ...lowerThird, filename, isLivinghold: true, bucket: { bucket_name } }) as Template;
    // Two templates share a bucket and the third has its own; that bucket decides who is whose
    // like.
    const templates = [full('Start', 'Standard'), full('End', 'Standard'), full('Snow', 'Common')];
    const says = (more: Partial<Row>) => {
      const state = scene([row(1, { template: 'Start' }), row(2, more)], { onAir: [1], selected: '2' });
      return deckOf({ ...state, templates: new Map(templates.map((each) => [each.filename, each])) }).in.says;
    };
    // End replaces Start, being of the same bucket. With a length of 3 it goes away by itself, so
    // Start stays beneath it. A template from another bucket covers without replacing, a clip lies
    // under the graphics, and one that is only heard is neither over nor under.
    assert.equal(says({ template: 'End' }), '2 in, 1 out');
    assert.equal(says({ template: 'End', duration: 3 }), '2 in over 1');
    assert.equal(says({ template: 'Snow' }), '2 in over 1');
    assert.equal(says({ template: CLIP_TEMPLATE }), '2 in under 1');
    assert.equal(says({ template: CLIP_TEMPLATE, tricasterMediaType: 'audio' }), '2 Guest 2 on 1');
  });

  it('says before the show that a graphic is made for films only', () => {
    // Made for rendering but not for playing live. Both must be given like this, as a template
    // that names neither would pass.
    const capabilities = { realTime: false, nonRealTime: true };
    const film = { ...lowerThird, templateDescriptor: { format: 'ograf-v1', capabilities } } as unknown as Template;
    const templates = new Map([[film.filename, film]]);
    assert.equal(
      deckOf(scene([row(1)], { selected: '1', templates })).in.says,
      '1 Guest 1: not made to be played live',
    );
  });

  it('plays web pages as graphics that fill the frame, where a desktop is', () => {
    // A desktop that is there but not live is enough for pages to be playable.
    const desktop = { isLive: false, asked: [], outcomes: {} };
    const page = (id: number, more: Partial<Row> = {}) => row(id, { ...newPage, url: 'tides.example', ...more });
    const beam = row(5, { template: CLIP_TEMPLATE, preserveAlpha: true });
    // The pages differ in one point each: row 3 has a higher priority, row 4 lacks its address,
    // and row 5 is a clip that keeps its transparency.
    const pages = [page(1), row(2), page(3, { priority: 1 }), page(4, { url: '' }), beam];
    const key = (selected: string, onAir: number[], more: Partial<Scene> = {}) =>
      deckOf(scene(pages, { selected, onAir, desktop, ...more })).in.says;
    // An ordinary page lies behind graphics and makes none of them leave. With priority 1 it goes
    // over graphic 2, but page 1 has to leave, since pages replace each other. A graphic played
    // afterwards then comes in under the raised page, and the clip goes in under page 1.
    assert.deepEqual(
      [key('1', [2]), key('3', [1, 2]), key('2', [3]), key('4', []), key('5', [1])],
      ['1 Guest 1 on 1', '3 in over 2, 1 out', '2 in under 3', 'No address yet: Guest 4', '5 in under 1'],
    );
    // Without a desktop the selected page is refused, and Next moves on to the graphic in row 2.
    assert.deepEqual(says(scene(pages, { selected: '1' })), [
      'off Only a desktop shows web pages',
      'off Nothing on air',
      'go 2 Guest 2 on 1',
    ]);
    const { air } = scene(pages, { onAir: [1], desktop });
    const changed = page(1, { url: 'http://tides.example/quay', priority: 5, duration: 8 });
    // A page has no template, so undefined is passed and the changes come from the row's own
    // settings. As before, each one tells what was: behind graphics, and on air until taken out.
    const changes = changesOf(changed, undefined, air.get('1'), LOOK);
    assert.deepEqual(
      changes.map(({ label, was }) => `${label}: ${was}`),
      ['Address: tides.example', 'Layer: behind graphics', 'Length: until out'],
    );
  });

  it('cuts a switcher for a moment: nothing leaves, and nothing is sent in rehearsal', () => {
    const cut = (id: number, more: Partial<Row> = {}) =>
      row(id, {
        ...rowOfCut({
          switcher: { id: 7, name: 'Van' },
          destination: 'program',
          sources: {},
          output: '',
          choice: { kind: 'input', id: '4', name: 'Crane' },
        }),
        ...more,
      });
    const desktop = { isLive: false, asked: [], outcomes: {} };
    const show = { onAir: [1], current: '1', selected: '2', desktop, switchers: [{ id: 7, name: 'Van' }] };
    // Row 3 carries the id of the one known switcher but another name. That isn't the same
    // switcher, so row 3 can't be played.
    const cuts = [row(1, { duration: 9 }), cut(2), cut(3, { switcher: { id: 7, name: 'Truck' } }), row(4)];
    const key = (more: Partial<Scene> = {}) => says(scene(cuts, { ...show, ...more }));
    const rehearsing = 'Rehearse only: 2 Crane to program';
    // The desktop isn't live, so the cut is announced as a rehearsal. Row 1 would have to leave
    // for a graphic, but stays on for a cut.
    assert.deepEqual(key(), [`go ${rehearsing}`, 'on 1 Guest 1', `on ${rehearsing}`]);
    // After the cut has become the current row, Out must still mean row 1, which is why an earlier
    // aim is handed in. Next skips the unplayable row 3 and offers 4, and now row 1 does leave.
    const once = key({ current: '2', aim: { ...NO_AIM, out: '1' } });
    assert.deepEqual(once, [`on ${rehearsing}`, 'on 1 Guest 1', 'go 4 in, 1 out']);
    const live = { ...desktop, isLive: true };
    assert.equal(key({ desktop: live, picked: true })[2], 'on 2 Crane to program');
    assert.equal(key({ selected: '3' })[0], 'off 3 Guest 3: no switcher');
    // While the cut in row 2 is being built it can't be fired; the key names its input and not the
    // row.
    const building = { ...live, outcomes: { 2: { state: 'building', at: 0 } as const } };
    assert.equal(key({ desktop: building })[0], 'off Crane is being built');
  });

  it('means a switcher by its id and name, and one that came from elsewhere by its name', () => {
    const all = [
      { id: 1, name: 'Van' },
      { id: 2, name: 'Truck' },
      { id: 3, name: 'Van' },
    ];
    const meant = (id: number, name: string) => meantBy({ switcher: { id, name } } as Cut, all)?.id;
    // Id and name together find the second Van, not the first. If the id belongs to a switcher of
    // another name, the name decides and the first Van is taken. "Studio" finds nothing, although
    // the id 2 exists.
    assert.deepEqual([meant(3, 'Van'), meant(2, 'Van'), meant(2, 'Studio')], [3, 1, undefined]);
  });

  it('takes what is called the same on another switcher, and nothing else by its number', () => {
    const inputs = ['Crane', 'Guest'].map((label, at) => ({ id: `input${at}`, label }));
    const other = { type: 'tricaster', inputs, layoutSources: inputs, pipStates: [] } as object as SwitcherCapabilities;
    const moved = (choice: Cut['choice'], sources = {}) => sameOn(other, { choice, sources } as Cut);
    // The id is the same each time and belongs to Crane over there, so a match by id would put the
    // wrong picture on air. Guest is found by name as `input1`; Harbour is unknown there and its
    // id is emptied, which makes the operator choose again.
    const idOf = (name: string) => moved({ kind: 'input', id: 'input0', name }).choice.id;
    assert.deepEqual([idOf('Guest'), idOf('Harbour')], ['input1', '']);
    const boxes = { input1: { id: '4', label: 'Guest' }, input2: { id: '5', label: 'Harbour' } };
    const { sources } = moved({ kind: 'layout', id: 'side-by-side', name: 'Side by side' }, boxes);
    // In a layout, the box showing Guest finds it by name. The box whose Harbour doesn't exist
    // there isn't left without a source and gets the second input too.
    assert.deepEqual([sources.input1, sources.input2], [inputs[1], inputs[1]]);
  });

  it('does nothing without a server', () => {
    // Send and Clear are asked as well, since without contact no key could reach the air.
    const { in: first, out, next, send, clear } = deckOf(scene(rows, { onAir: [1], selected: '1', contact: false }));
    for (const key of [first, out, next, send, clear]) assert.deepEqual(key, { state: 'off', says: 'No contact' });
  });

  it('keeps its targets when something else happens than a key here, and says what has become of them', () => {
    // Aimed at row 1 for Out and row 2 for Next. The cases below spread changes over this scene
    // without aiming again, as happens when others act while a hand is already on its way to a
    // key.
    const before = scene(rows, { selected: '2', picked: true, current: '1', onAir: [1] });
    assert.deepEqual(says(before), ['go 2 in, 1 out', 'on 1 Guest 1', 'on 2 in, 1 out']);
    const airOf = (...onAir: number[]) => scene(rows, { onAir }).air;
    // Each case gives the change and the words of Out and Next after it. A target that has gone
    // switches its key off with the reason instead of passing to another row, so a late press
    // can't hit what nobody aimed at. Whatever colleagues have put in the way is added to what
    // leaves.
    const cases: [string, Partial<Scene>, string, string][] = [
      ['the first one ends by itself', { air: airOf() }, 'off Nothing on air', 'on 2 Guest 2 on 1'],
      ['a colleague plays another one', { air: airOf(1, 4) }, 'on 1 Guest 1', 'on 2 in, 1 and 4 out'],
      [
        'and mine is over',
        { air: airOf(4), ended: { 1: { title: '', since: 0, isOver: true } }, played: { 1: 5 } },
        'off 1 is out: its time was over',
        'on 2 in, 4 out',
      ],
      ['a colleague was faster', { air: airOf(2) }, 'off 1 is not on air', 'off 2 is on air'],
      [
        'and took it out again',
        { air: airOf(4), ended: { 2: { title: '', since: 5, isOver: false } } },
        'off 1 is not on air',
        'off 2 was played',
      ],
      ['it was deleted', { rows: [row(1), row(4)] }, 'on 1 Guest 1', 'off The next row was deleted'],
    ];
    for (const [name, change, out, next] of cases)
      assert.deepEqual(says({ ...before, ...change }).slice(1), [out, next], name);

    // Here row 2 ended at -5 and not at 5 as above, so that earlier end doesn't count as its
    // having been played since, and Next stays on.
    const replaced = { ...before, ended: { 2: { title: '', since: -5, isOver: false } }, played: { 2: 5 } };
    assert.equal(says(replaced)[2], 'on 2 in, 1 out', 'it left by the last key here');
    const chosen = scene(rows, { selected: '4' });
    // Out was aimed at the selected row 4, so a colleague's row 1 on air isn't offered; the key
    // works once 4 itself is on.
    assert.equal(says({ ...chosen, air: airOf(1) })[1], 'off 4 is not on air');
    assert.equal(says({ ...chosen, air: airOf(1, 4) })[1], 'on 4 Guest 4', 'a colleague plays what is selected here');
    assert.equal(says({ ...chosen, rows: [row(1)] })[0], 'off The row was deleted');
    // No row has ever had this id, so there is no number to call it by and "It" has to do.
    const stranger = scene(rows, { selected: 'from elsewhere' });
    assert.equal(says({ ...stranger, air: airOf(1) })[1], 'off It is not on air');

    const lost = { ...before, air: airOf(2, 4) };
    // `aimedAnew` is given one key at a time, and the first result goes into the scene for the
    // second call. Out moves on to 4, while Next finds nothing left, as 2 and 4 are on air and 3
    // is broken.
    const anew = { ...lost, aim: aimedAnew({ ...lost, aim: aimedAnew(lost, 'out', 9) }, 'next', 9) };
    assert.deepEqual([anew.aim.out, anew.aim.next], ['4', null], 'pressed, they take the next target');
  });

  it('never takes out a second graphic when "Out" is pressed twice', () => {
    // The state after row 2 was taken out while row 1 is still on. Out has to rest, or a nervous
    // second press would take row 1 off as well.
    const after = scene(rows, { selected: '2', current: '2', onAir: [1] });
    assert.equal(deckOf(after).out.state, 'off');
  });
});

it('keeps the tally red as long as viewers see or hear anything, whatever is still loading', () => {
  const { air } = scene([row(1)], { onAir: [1] });
  const says = (hasGraphics: boolean, besides: string[], isHeard = false) => {
    // The output reports that it has painted; what varies is whether graphics, something besides
    // them or sound reach the viewers.
    const picture = {
      itemId: PICTURE,
      output: 1,
      isPainted: true,
      hasGraphics,
      besides,
      awaited: [],
      ground: '',
    } as const;
    const known = { contact: true, silent: [], isAware: true, air, pictures: { 1: picture }, music: {} };
    return tallyOf(known, 1, true, isHeard).says;
  };
  assert.deepEqual([says(true, []), says(false, ['Clip']), says(false, [], true)], ['ON AIR', 'ON AIR', 'ON AIR']);
  // The air does hold row 1, but nothing of it is seen or heard yet, so red would be too early.
  assert.equal(says(false, []), 'Loading');
});

describe('what is heard of the air', () => {
  const rows = [
    row(1),
    row(2, { renderTarget: 'both' }),
    row(3),
    row(4),
    row(5, { bucketId: 'g', bucketName: 'Talk' }),
  ];
  // News are made from a scene plus the outputs that send nothing; here all of them send.
  const at = (onAir: number[], more: Partial<Scene> = {}) => ({ ...scene(rows, { onAir, ...more }), silent: [] });
  const run = { g: { id: 'run', startedAt: 0, played: [] } };
  const desktop = (state: 'building' | 'sent' | 'failed'): DesktopRows => ({
    isLive: true,
    asked: [],
    outcomes: { 4: { state, at: 0 } },
  });
  // Row 2 played on both outputs and then taken from the second alone.
  const only1 = { ...at([2]), air: without(at([2]).air, '2', [2]) };
  // The template "Gone" isn't among those that `scene` knows, so row 2 has a lasting fault.
  const lacking = { ...at([]), rows: [row(1), row(2, { template: 'Gone' })] };

  it('is what came, then what left, and once that nothing is there', () => {
    // Each line holds the scene before, the scene after and what is read out between them.
    // Arrivals are told before departures, and a row that left is named even though another took
    // its place. Many at once are told by number alone. A missing template is news when the
    // templates arrive, not while none are known, and isn't repeated as long as nothing changes.
    for (const [before, now, heard] of [
      [at([1]), at([2]), ['2 Guest 2 on air on both outputs', '1 Guest 1 out']],
      [at([2]), only1, ['2 Guest 2 now only on output 1']],
      [only1, at([2]), ['2 Guest 2 on air on both outputs']],
      [at([]), at([1, 2, 3, 4]), ['1, 2, 3 and 4 on air']],
      [at([1, 2, 3, 4]), at([]), ['Nothing on air']],
      [at([]), at([], { runs: run }), ['Talk is running']],
      [at([1], { runs: run }), at([1]), ['Talk has ended']],
      [at([], { desktop: desktop('building') }), at([], { desktop: desktop('sent') }), ['4 Guest 4 was sent']],
      [at([], { desktop: desktop('sent') }), at([], { desktop: desktop('failed') }), []], // the foot says why
      [at([]), { ...at([]), silent: [2 as const] }, ['Output 2 sends nothing']],
      [at([1], { contact: false }), at([1]), ['The server is back']],
      [{ ...lacking, templates: new Map() }, lacking, ['2 Guest 2: no template']],
      [lacking, lacking, []],
    ] as const) {
      assert.deepEqual(newsOf(before, now), heard);
    }
  });

  it('tells of a chosen row what playing it would do', () => {
    // Row 2 is on both outputs, but rows 1 and 3 would go to output 1, so they replace it there
    // alone. A row that is on air already is told as such, and a group says how many rows it has.
    const heard = [1, 2, 3, 'group:g'].map((key) => selectedIn({ ...at([2]), selected: String(key) }));
    assert.deepEqual(heard, [
      '1 Guest 1, ready for output 1, replaces 2 on output 1',
      '2 Guest 2, on air on both outputs',
      '3 Guest 3, ready for output 1, replaces 2 on output 1',
      'Talk, 1 row on one timeline, ready',
    ]);
  });
});

describe('keys', () => {
  // A plain first press outside any field; each case names only what differs.
  const press = (key: string, more: Partial<KeyPress> = {}) =>
    commandOf({ key, typing: false, repeat: false, shift: false, alt: false, ctrl: false, meta: false, ...more });

  it('act on the air only as F-keys, while typing too, and once a press', () => {
    // F-keys have to work while a name is being typed. A key held down must not play again, and F5
    // is swallowed because reloading the page would disturb a show.
    assert.deepEqual(press('F1', { typing: true }), { do: 'in' });
    assert.deepEqual(press('F1', { repeat: true }), { do: 'nothing' });
    assert.deepEqual(press('F5'), { do: 'nothing' });
    assert.deepEqual(press(' '), { do: 'nothing' });
    assert.deepEqual(press('4'), { do: 'digit', digit: '4' });
    // "Nothing" means that the key is caught and does nothing; null leaves it to the browser, as
    // pasting into a field must be. The plain keys that follow also go to the field while someone
    // is typing.
    assert.deepEqual(press('w', { ctrl: true, typing: true }), { do: 'nothing' }, 'closes the window');
    assert.equal(press('v', { ctrl: true, typing: true }), null);
    for (const key of ['4', ' ', 'Enter', 'Delete', 'ArrowDown']) assert.equal(press(key, { typing: true }), null, key);
  });

  it('are the same on a keyboard of another alphabet', () => {
    const modifiers = { altKey: false, metaKey: false, shiftKey: false, repeat: false };
    // Goes through `pressOf`, because that is where a key's sign and its place on the keyboard are
    // brought together.
    const does = (key: string, code: string, ctrlKey = true) =>
      commandOf(pressOf({ key, code, ctrlKey, ...modifiers }, false));
    // Letters of other alphabets are read by the place of their key, and digits of other scripts
    // as their value. A Latin letter counts as itself, so "z" stays "z" even where Y lies
    // elsewhere. "§" on the key of a digit isn't one and does nothing.
    assert.deepEqual(does('ي', 'KeyD'), { do: 'duplicate' });
    assert.deepEqual(does('ц', 'KeyW'), { do: 'nothing' }, 'closes the window');
    assert.deepEqual(does('٤', 'Digit4', false), { do: 'digit', digit: '4' });
    assert.deepEqual(does('z', 'KeyY'), { do: 'undo' }, 'Latin letters lie elsewhere in other countries');
    assert.equal(does('§', 'Digit3', false), null, 'a sign is no digit');
  });
});

describe('a timeline', () => {
  it('plays each row once, at its time, and ends', () => {
    const group = groupOf(
      [row(1, { bucketId: 'g', duration: 4 }), row(2, { bucketId: 'g', startOffset: 6, duration: 4 })],
      'g',
    );
    // Started at 1000 and not at 0, so that a moment counted without the start would be noticed.
    const run = { id: 'run', startedAt: 1000, played: [] };
    assert.deepEqual(
      dueRows(group, run, 1000).map(({ id }) => id),
      [1],
    );
    // Row 2 is due 6 seconds after the start: 1000 + 6000 = 7000. With both rows played, the next
    // moment is the end of the group, 6 + 4 seconds after the start, at 11,000.
    assert.equal(nextMoment(group, { ...run, played: ['1'] }), 7000);
    assert.equal(nextMoment(group, { ...run, played: ['1', '2'] }), 11_000);
  });

  it('leaves out what it missed while no page kept the clock', () => {
    const rows = [
      row(1, { bucketId: 'g', duration: 4 }),
      row(2, { bucketId: 'g', startOffset: 6, duration: 4 }),
      row(3, { bucketId: 'g', startOffset: 10, duration: 0 }),
    ];
    const group = groupOf(rows, 'g');
    const run = { id: 'run', startedAt: 0, played: [] };
    const missedAt = (now: number) => rows.filter((each) => isMissed(each, group, run, now)).map(({ id }) => id);
    // At 7000 row 1 was over at 4000, while row 2 still runs until 10,000 and can be joined. At
    // 10,100 row 2 is over too, but row 3 is only a tenth of a second late. It has no length that
    // could run out, yet 50 seconds late it counts as missed.
    assert.deepEqual([missedAt(7000), missedAt(10_100), missedAt(60_000)], [[1], [1, 2], [1, 2, 3]]);
  });
});

it('times are read and written as an operator does', () => {
  // A bare number is seconds, with a comma allowed as decimal sign; colons part minutes and hours,
  // so 1:02:05 is 3600 + 120 + 5 = 3725. Digits and colons from other scripts and wide keyboards
  // count the same.
  for (const [text, seconds] of [
    ['8', 8],
    ['8 s', 8],
    ['0:08', 8],
    ['1:12', 72],
    ['1:02:05', 3725],
    ['2,5', 2.5],
    ['١:١٢', 72],
    ['１：１２', 72],
  ] as const) {
    assert.equal(readClock(text), seconds);
  }
  // What can't be read gives null and not 0, as 0 would be a length someone could have meant.
  for (const text of ['', 'soon', '1:x', '-3']) assert.equal(readClock(text), null);
  // 5.2 seconds are written as 0:06: parts of a second are rounded up, so that a countdown doesn't
  // show zero while time is left.
  assert.deepEqual([0, 5.2, 72, 3725].map(clock), ['0:00', '0:06', '1:12', '1:02:05']);
});
