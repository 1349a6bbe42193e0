/*
 * Imitates a video switcher over HTTP around a single map of named states. Shortcuts write to that
 * map, and the state and switcher documents are built from it at each read, so a test sees the
 * effect of what it sent. Playlist, files, tally and effect bins stay the same. A request first
 * meets the replacements in `instead`, then goes to a picture, a shortcut or a document.
 */
import { EventEmitter, once } from 'node:events';
import { createServer, type RequestListener } from 'node:http';
import type { AddressInfo } from 'node:net';
import sharp from 'sharp';

/**
 * An empty name is reported as "Input 5" or the like, by its place in the list.
 */
const INPUT_NAMES = ['Studio wide', 'Presenter', 'Guest', 'Harbour crane', '', '', 'Torva 1', 'Torva 2'];
const OUTPUTS = ['v1', 'v2', 'v3', 'v4'];
const ROWS = ['a', 'b', 'c', 'd'];
/** What `select_effect_mode` sets every layer of an M/E back to. */
const UNTOUCHED = {
  position_x: '0',
  position_y: '0',
  scale_x: '100',
  scale_y: '100',
  crop_enable: 'false',
  crop_left_value: '0',
  crop_right_value: '0',
  crop_up_value: '0',
  crop_down_value: '0',
};
/**
 * An empty name makes a bin without any attributes, as a place that holds no effect.
 */
const BINS = ['', 'Two Shot', 'Weather'];

export interface TricasterStandIn {
  url: string;
  /** Every shortcut in the order it came, such as "main_a_row_named_input=input2". */
  received: string[];
  /** Tells of each as "shortcut", and of each document that was read as "told". */
  events: EventEmitter<{ shortcut: [string]; told: [string] }>;
  /** The named controls as `shortcut_states` has them. */
  states: Map<string, string>;
  /** Answers in place of the device to addresses that hold this text, until the listener is deleted again. */
  instead: Map<string, RequestListener>;
  close(): void;
}

/** A TriCaster with eight inputs and four M/Es whose shortcuts change what its documents say. */
export async function startTricaster(host = '127.0.0.2', port = 0): Promise<TricasterStandIn> {
  const states = new Map(initialStates());
  const device: Omit<TricasterStandIn, 'url' | 'close'> = {
    received: [],
    events: new EventEmitter(),
    states,
    instead: new Map(),
  };
  // The M/E whose tab was opened last. Copies to and from the preview work on this one.
  let shown = 'v1';

  const copyLayers = (from: string, to: string) => {
    // Runs over a copy of the entries, because setting new names while walking the map itself
    // would visit those too. From "v1" to "previz", "v1_a_scale_x" becomes "previz_a_scale_x".
    for (const [name, value] of [...states]) {
      if (name.startsWith(`${from}_`)) states.set(name.replace(from, to), value);
    }
  };
  // The first pattern that fits wins, so the one that takes any name has to stay last. An action
  // receives the value, then the captured groups, then the full name.
  const shortcuts: [RegExp, (value: string, ...parts: string[]) => void][] = [
    [
      /^show_(v\d)_tab$/,
      (_value, output) => {
        shown = output!;
      },
    ],
    [/^copy_me_to_previz$/, () => copyLayers(shown, 'previz')],
    [/^copy_previz_to_me$/, () => copyLayers('previz', shown)],
    [/^(v\d)_select_effect_mode$/, (_value, output) => setLayers(states, output!, UNTOUCHED)],
    [/^streaming_toggle$/, (value) => states.set('streaming', value === '1' ? 'ON' : 'OFF')],
    // The buses know their sources by lower-case names only.
    [/^main_[ab]_row_named_input$/, (value, name) => value === value.toLowerCase() && states.set(name!, value)],
    [/^(.+)$/, (value, name) => states.set(name!, value)],
  ];
  // Notes the shortcut whether or not it changed anything: a bus source in capitals leaves the
  // state alone but still shows up in `received`. An empty name fits no pattern and does nothing.
  const take = (query: URLSearchParams) => {
    const name = query.get('name') ?? '';
    const value = query.get('value') ?? '';
    const [pattern, act] = shortcuts.find(([known]) => known.test(name)) ?? [/^/, () => {}];
    // Patterns without a group pass the full name as the first part, which is how the bus entry
    // gets its `name`. For "show_v2_tab" the first part is "v2".
    act(value, ...(pattern.exec(name)?.slice(1) ?? []), name);
    const told = query.has('value') ? `${name}=${value}` : name;
    device.received.push(told);
    device.events.emit('shortcut', told);
    return `<shortcuts><shortcut name="${name}" value="${value}" /></shortcuts>`;
  };

  // Keys that start with a slash are paths, and the others are values of `key` in a request for
  // the dictionary.
  const documents: Record<string, (query: URLSearchParams) => string> = {
    '/v1/live': () => 'true',
    '/v1/version': () => VERSION,
    '/v1/shortcut': take,
    tally: tallyDocument,
    switcher: () => switcherDocument(states),
    shortcut_states: () => stateDocument(states),
    switcher_ui_effects: binsDocument,
    ddr_playlist: () => PLAYLIST,
    filebrowser: () => FILES,
  };
  const answer: RequestListener = async (request, response) => {
    const { pathname, searchParams } = new URL(request.url!, 'http://tricaster');
    if (pathname === '/v1/icon' || pathname === '/v1/thumbnail') {
      // Pictures return early, so they emit no "told" event.
      response.setHeader('Content-Type', 'image/png').end(await picture(searchParams));
      return;
    }
    const name = pathname === '/v1/dictionary' ? (searchParams.get('key') ?? '') : pathname;
    const document = documents[name];
    response.writeHead(document ? 200 : 404, { 'Content-Type': 'text/xml' }).end(document?.(searchParams));
    // Comes after the response was ended, and also for names that got a 404.
    device.events.emit('told', name);
  };

  const server = createServer((request, response) => {
    const [, replaced] = [...device.instead].find(([part]) => request.url!.includes(part)) ?? [];
    // The map is searched in the order of its entries, and the first text found in the address
    // decides.
    (replaced ?? answer)(request, response);
  }).listen(port, host);
  await once(server, 'listening');
  const close = () => {
    server.close();
    server.closeAllConnections();
  };
  // Adds to the same object that `take` writes to, so the lists that a caller holds keep growing.
  return Object.assign(device, { url: `http://${host}:${(server.address() as AddressInfo).port}`, close });
}

const VERSION = `<product_information><product_model>TC-S</product_model><product_name>TriCaster Stand-in</product_name>
<session_name>Harbour</session_name></product_information>`;

const PLAYLIST = `<ddr_playlist><ddr1 custom_short_name="Clips"><playlist preset_index="0" current_clip="0">
<clip filename="D:\\Media\\Clips\\regatta.mov" alias="Regatta" clip_length="72.5" frame_rate="25" />
</playlist></ddr1><sound><playlist preset_index="0"><clip filename="D:\\Media\\Audio\\gulls.wav" /></playlist></sound></ddr_playlist>`;

/** It still tells of a file that was deleted. */
const FILES = `<filebrowser><file path="D:\\Media\\Clips\\regatta.mov" name="Regatta" duration="72.5" />
<file path="D:\\Media\\Clips\\deleted.mov" /><file path="D:\\Users\\Public\\horn.wav" name="Horn" length="3.5" />
<file path="C:\\Windows\\media.wav" /><file name="nowhere" /></filebrowser>`;

/**
 * Makes a new map at each call, so devices started in one test run don't share states.
 */
function initialStates(): Map<string, string> {
  const states = new Map([
    ['main_a_row_named_input', 'input1'],
    ['main_b_row_named_input', 'input2'],
    ['streaming', 'OFF'],
    ['ddr1_long_name', 'DDR 1'],
    ['ddr2_long_name', 'DDR 2'],
    ['v1_long_name', 'Interviews'],
  ]);
  for (const [index, name] of INPUT_NAMES.entries()) {
    states.set(`input${index + 1}_long_name`, name || `Input ${index + 1}`);
  }
  for (const output of OUTPUTS) {
    states.set(`${output}_toggle_mix_effect_mode`, 'true');
    // Layers start out on black with the same untouched settings that an effect reset gives them.
    // A reset leaves the source of the row as it is.
    for (const row of ROWS) states.set(`${output}_${row}_row_named_input`, 'black');
    setLayers(states, output, UNTOUCHED);
  }
  return states;
}

function setLayers(states: Map<string, string>, output: string, settings: Record<string, string>): void {
  for (const row of ROWS) {
    for (const [name, value] of Object.entries(settings)) states.set(`${output}_${row}_${name}`, value);
  }
}

/**
 * Names count from 1 and indexes from 0: "input1" has index 0.
 */
const tallyDocument = () =>
  `<tally>${INPUT_NAMES.map((_, index) => `<column name="input${index + 1}" index="${index}" />`).join('')}</tally>`;

const stateDocument = (states: Map<string, string>) =>
  `<shortcut_states>${[...states].map(([name, value]) => `<shortcut_state name="${name}" value="${value}" type="" sender="" />`).join('\n')}</shortcut_states>`;

function switcherDocument(states: Map<string, string>): string {
  // The map holds sources in lower case, but this document tells them in capitals: "input1" turns
  // into "INPUT1". Both rows are there from the start, and no shortcut removes an entry.
  const [program, preview] = ['a', 'b'].map((row) => states.get(`main_${row}_row_named_input`)!.toUpperCase());
  return `<switcher_update main_source="${program}" preview_source="${preview}"><switcher_overlays>
<overlay z_order_position="0" source="DDR2" /><tbar position="0" speed="1" />
</switcher_overlays></switcher_update>`;
}

/**
 * Only the first two M/Es are listed, both with the same bins.
 */
const binsDocument = () =>
  `<switcher_ui_effects>${OUTPUTS.slice(0, 2)
    .map((output) => `<switcher name="${output}"><comp_bins>${BINS.map(binElement).join('')}</comp_bins></switcher>`)
    .join('')}</switcher_ui_effects>`;
const binElement = (name: string) => (name ? `<compbin name="${name}" thumbnail="" action="recall" />` : '<compbin />');

/** Two boxes in colours of the state's own. */
function picture(query: URLSearchParams): Promise<Buffer> {
  // Steps of 77 degrees keep neighbouring numbers apart: preset 2 gives 154, and preset 5 gives
  // 385, which wraps to 25. The index serves when no preset is named.
  const hue = (Number(query.get('preset') ?? query.get('index')) * 77) % 360;
  const drawing = `<svg xmlns="http://www.w3.org/2000/svg" width="480" height="270">
    <rect width="480" height="270" fill="hsl(${hue},50%,20%)"/>
    <g fill="hsl(${hue + 40},60%,55%)"><rect x="24" y="76" width="208" height="117"/><rect x="248" y="76" width="208" height="117"/></g>
  </svg>`;
  return sharp(Buffer.from(drawing)).png().toBuffer();
}
