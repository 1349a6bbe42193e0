/*
 * Builds whole layouts against a simulated switcher and checks `desk.received`, the shortcuts it
 * took, in their order. `desk.states` holds what it reports, and `desk.instead` replaces its
 * answer to requests picked by a part of their address, which lets a test fail a command or step
 * in while it is under way. All tests share one desk: `beforeEach` resets the log, the replaced
 * answers and Program, but no other state. A test must therefore set whatever else it depends on.
 */
import assert from 'node:assert/strict';
import { on } from 'node:events';
import { after, before, beforeEach, mock, test } from 'node:test';
import { startTricaster, type TricasterStandIn } from '../../../../../tests/support/devices/tricaster.ts';
import type { LayoutAnswer } from '../../../../shared/switchers.ts';
import { busesOf } from '../Bus.ts';
import type { TricasterConnection } from '../TricasterConnectionService.ts';
import { executeVisualLayout } from './executeLayout.ts';

let desk: TricasterStandIn;
before(async () => {
  mock.method(console, 'warn', () => {});
  desk = await startTricaster();
});
beforeEach(() => {
  desk.received.length = 0;
  desk.instead.clear();
  // `main_a` is Program and `main_b` is Preview, as the last command of each layout shows.
  desk.states.set('main_a_row_named_input', 'input1');
});
after(() => desk.close());

/**
 * The keys of `sources` are places in the layout, the values what stands there: the second place
 * shows the switcher's `input3`.
 */
const LAYOUT = {
  layout: 'large-small',
  destination: 'preview',
  background: 'ddr2',
  sources: { input1: 'input1', input2: 'input3' },
};
/**
 * The time of the call goes along, so that a cut made after it can be told from one made before.
 */
const build = (request: object = {}): Promise<LayoutAnswer> => {
  const connection = { id: 1, name: 'Desk', url: desk.url, source_type: 'tricaster' } as TricasterConnection;
  return executeVisualLayout(connection, { ...LAYOUT, ...request }, performance.now(), async () => {});
};

test('a layout is built on an output that nobody sees, and only then shown', async () => {
  // With `v1` on Program, `v2` is the first output that is free.
  desk.states.set('main_a_row_named_input', 'v1');
  assert.deepEqual(await build(), {
    success: true,
    type: 'tricaster-layout',
    connectionId: 1,
    layout: 'large-small',
    destination: 'preview',
  });
  // Pairs controls and values by position, so both strings need the same twelve entries in the
  // same order.
  const row = (name: string, values: string) => {
    const controls =
      'row_named_input positioning_and_crop_enable scale_x scale_y crop_left_value crop_right_value crop_up_value crop_down_value position_x position_y border_enable zindex_set_value';
    return values.split(' ').map((value, index) => `v2_${name}_${controls.split(' ')[index]}=${value}`);
  };
  // The small picture in row `a` lies at 2, above the large one at 1 and the background at 0. The
  // bus comes last, so that Preview never gets a half-built layout.
  assert.deepEqual(desk.received, [
    'v2_select_effect_mode',
    ...row('a', 'input3 true 34 34 0 0 0 0 29 -19 false 2'),
    ...row('b', 'input1 true 62 62 0 0 0 0 -15 4 false 1'),
    ...[
      'row_named_input=ddr2',
      'positioning_and_crop_enable=true',
      'position_x=0',
      'position_y=0',
      'scale_x=100',
      'scale_y=100',
    ].map((set) => `v2_c_${set}`),
    ...['left', 'right', 'up', 'down'].map((side) => `v2_c_crop_${side}_value=0`),
    'v2_c_zindex_set_value=0',
    'v2_d_zindex_set_value=-1',
    'main_b_row_named_input=v2',
  ]);
  assert.equal(desk.states.get('main_a_row_named_input'), 'v1');
});

test('nothing is sent that could change what is on air, or that can’t be built', async () => {
  desk.states.set('main_a_row_named_input', 'v2');
  // `v2` is live, `v7` isn't offered, and `v3` would contain itself. The saved composition `v2:2`
  // is refused as well, because recalling it would change the live `v2`.
  const cases: [object, RegExp][] = [
    [{ output: 'v2' }, /^The selected PiP output V2 is live/],
    [{ output: 'v7' }, /^The selected PiP output V7 is unavailable/],
    [{ output: 'v3', background: 'v3' }, /own output as a source/],
    [{ background: 'input44', sourceLabels: { background: 'Loft' } }, /^Loft — unavailable/],
    [{ layout: 'stars' }, /Unknown visual layout/],
    [{ destination: 'air' }, /Choose Preview or Program/],
    [{ pipState: 'v2:2' }, /A PIP state source or selected output M\/E is live/],
    [{ pipState: 'v2:77' }, /no longer available/],
  ];
  for (const [request, message] of cases) await assert.rejects(build(request), { message });
  // An unknown source on Program could show any output, so nothing may be built.
  desk.states.set('main_a_row_named_input', 'somewhere');
  await assert.rejects(build(), /Program contains an unverified source/);
  desk.instead.set('key=switcher', (_request, response) => response.writeHead(500).end());
  await assert.rejects(build(), /Could not verify Program state/);
  desk.instead.set('/', (_request, response) => response.writeHead(500).end());
  await assert.rejects(build(), /TriCaster sources could not be verified/);
  // Checked once for all the refusals above: each must come before the first command.
  assert.deepEqual(desk.received, []);
});

/** What happens in the middle of the next layout, while the switcher takes this command. */
function meanwhile(happens: () => unknown): void {
  // This command comes in the middle of row `b`, on the output that is free while `input1` is on
  // Program. The handler removes itself to run only once and empties the log, so that only later
  // commands count. The answer is held back until `happens` is done, which keeps the layout
  // waiting at this point.
  desk.instead.set('name=v1_b_scale_x', async (_request, response) => {
    desk.instead.clear();
    desk.received.length = 0;
    await happens();
    response.end();
  });
}

test('an output that goes on air while a layout is built on it is left alone', async () => {
  const live = /selected output M\/E is live/;
  meanwhile(async () => {
    desk.states.set('main_a_row_named_input', 'v1');
    // Waits until the switcher has told its state with `v1` on Program; before that, the layout
    // can't know.
    for await (const [document] of on(desk.events, 'told')) if (document === 'switcher') return;
  });
  await assert.rejects(build(), live);
  // One command may have left before the answer was read.
  assert.ok(desk.received.length <= 1, 'more than what was under way');

  desk.states.set('main_a_row_named_input', 'input1');
  const line = { send: async () => {}, read: async () => undefined };
  // This cut goes through the bus of the app and its `line` sends nothing, so the switcher never
  // reports it. The layout must stop because of the bus alone, and at once: not one more command
  // is allowed.
  meanwhile(() => busesOf(desk).program.route(performance.now(), 'v1', line));
  await assert.rejects(build(), live);
  assert.deepEqual(desk.received, []);
});

// The layout itself is still finished and succeeds, but `overtaken` says that it wasn't put on
// Preview, where `input4` was cut after the layout had been asked for.
test('a layout takes nothing from its bus that was put there while it was built', async () => {
  const line = { send: async () => desk.states.set('main_b_row_named_input', 'input4'), read: async () => undefined };
  meanwhile(() => busesOf(desk).preview.route(performance.now(), 'input4', line));
  assert.equal((await build()).overtaken, true);
  assert.equal(desk.states.get('main_b_row_named_input'), 'input4');
});

// `v2` is on Program and has `v1` as its background, so the audience sees both. The next layout
// has to take `v3`, and recalling a composition on `v1` is refused, even with `v4` as its output.
// The prefixes of the shortcuts show that neither was touched.
test('a layout that stands inside another one on program stays as it is', async () => {
  await build({ layout: 'side-by-side', output: 'v1' });
  await build({ output: 'v2', background: 'v1', destination: 'program' });
  desk.received.length = 0;
  await build();
  await build({ pipState: 'v1:2', output: 'v4' }).catch(() => {});
  assert.deepEqual([...new Set(desk.received.map((shortcut) => shortcut.split('_')[0]))], ['v3', 'main']);

  // Without the shortcut states nobody knows what stands in the live `v2`, so `v1` can't be shown
  // to be off air.
  desk.instead.set('key=shortcut_states', (_request, response) => response.writeHead(500).end());
  await assert.rejects(build({ pipState: 'v1:2', background: 'input2' }), /Could not verify Program state/);
});

test('a saved composition gets its sources on PREVIZ and is copied to its output', async () => {
  // The first time this model forgets the source.
  desk.instead.set('name=previz_b_row_named_input', (_request, response) => {
    // Answers the first attempt without taking the source over or logging it. Reading back then
    // shows row `b` missing, and only that row is sent again.
    desk.instead.clear();
    response.end();
  });
  await build({ pipState: 'v2:2', output: 'v3', destination: 'program' });
  const sources = (place: string) => [
    `${place}_a_row_named_input=input1`,
    `${place}_b_row_named_input=input3`,
    `${place}_c_row_named_input=ddr2`,
  ];
  // The copy commands name no output, so the right tab has to be shown before each. The sources
  // are set once more on `v3` after the copy, and Program follows last.
  assert.deepEqual(desk.received, [
    ...['show_v2_tab', 'v2_load_compbin=2', 'copy_me_to_previz'],
    ...sources('previz').filter((set) => !set.includes('_b_')),
    'previz_b_row_named_input=input3',
    ...['show_v3_tab', 'copy_previz_to_me'],
    ...sources('v3'),
    'main_a_row_named_input=v3',
  ]);
});

test('a switcher that fails on the way changes neither bus, and one that reports otherwise warns', async () => {
  // The answer's markup is stripped before its text goes into the message.
  desk.instead.set('name=v1_b_scale_x', (_request, response) => response.writeHead(409).end('<b>Busy</b> now'));
  await assert.rejects(build(), {
    message:
      'TriCaster rejected prepare PiP layout shortcut "v1_b_scale_x" (HTTP 409): Busy now Destination was not changed.',
  });
  // Cuts the connection without any answer, which has to read differently from a refusal with a
  // status.
  desk.instead.set('name=v1_b_scale_x', (request) => request.destroy());
  await assert.rejects(
    build(),
    /^Error: TriCaster is unreachable from the Torva server\. Destination was not changed\.$/,
  );
  assert.ok(!desk.received.some((shortcut) => shortcut.startsWith('main_')));

  // Accepts the command but doesn't carry it out, so the state read back still says 100 instead of
  // 62. That only warns: the layout goes to Preview all the same.
  desk.instead.set('name=v1_b_scale_x', (_request, response) => response.end('limited'));
  const { warning } = await build();
  assert.equal(
    warning,
    'TriCaster state readback did not confirm the layout (v1_b_scale_x: expected 62, TriCaster reports 100). TriCaster response: limited',
  );
  assert.equal(desk.received.at(-1), 'main_b_row_named_input=v1');
});
