/*
 * Turns a layout into a list of switcher commands by filling placeholders in a recipe. A recipe is
 * either built here for the native geometry controls or recorded elsewhere, and both kinds can go
 * through `filled`. That function collects the layout's values in a map, replaces the placeholders
 * of each command through a shared lookup, and notes which ones were used. Only when all commands
 * are done does it check that the sources and the geometry of both areas were bound, and it throws
 * at the first rule that is broken.
 */
import type { LayoutArea, VisualLayoutModel } from '../../../../shared/visualLayouts.ts';
import { isRecord, recordOf } from '../../../utils/looseValues.ts';
import { commandOf, type ShortcutCommand } from './layoutPlan.ts';

/** Commands that build a layout on an output, with `{{placeholders}}` for what changes from one layout to the next. */
export interface LayoutRecipe {
  output: string;
  /**
   * `params` and `delayMs` are typed loosely because recorded recipes can hold anything; `filled`
   * checks them at run time.
   */
  commands: { name: string; params: Record<string, unknown>; delayMs?: unknown }[];
}

const MOST_COMMANDS = 100;
const LONGEST_DELAY_MS = 2000;
/**
 * Applies to the text as recorded, before its placeholders are filled.
 */
const LONGEST_VALUE = 2048;
const LARGEST_FACTOR = 1_000_000;
const CROPS = ['cropLeft', 'cropRight', 'cropTop', 'cropBottom'];

/** How every TriCaster with geometry controls builds two boxes: on rows a and b, with the background on row c. */
export function nativeRecipe(output: string): LayoutRecipe {
  // A command without a value gets no parameters at all, instead of an empty one.
  const command = (name: string, value?: unknown, delayMs = 0) => ({
    name: `${output}_${name}`,
    params: value === undefined ? {} : { value },
    delayMs,
  });
  // The layout counts in fractions, these commands in percent: a scale of 0.5 becomes 50.
  // Positions are measured from the middle, so a `centerXFraction` of 0.75 gives 0.75 * 100 - 50 =
  // 25. Upwards is positive, hence the negative scale for y: a `centerYFraction` of 0.25 gives
  // 0.25 * -100 + 50 = 25.
  const percent = (place: string, scale = 100, offset = 0) => ({ value: `{{${place}}}`, scale, offset, precision: 6 });
  // Scale and crop come first: the position is held within what the size allows at that moment.
  const box = (row: string, input: string, area: string, depth: number) => [
    command(`${row}_row_named_input`, `{{${input}}}`),
    command(`${row}_positioning_and_crop_enable`, 'true', 1000),
    command(`${row}_scale_x`, percent(`${area}.scaleX`)),
    command(`${row}_scale_y`, percent(`${area}.scaleY`)),
    command(`${row}_crop_left_value`, percent(`${area}.cropLeft`)),
    command(`${row}_crop_right_value`, percent(`${area}.cropRight`)),
    command(`${row}_crop_up_value`, percent(`${area}.cropTop`)),
    command(`${row}_crop_down_value`, percent(`${area}.cropBottom`)),
    command(`${row}_position_x`, percent(`${area}.centerXFraction`, 100, -50)),
    command(`${row}_position_y`, percent(`${area}.centerYFraction`, -100, 50)),
    command(`${row}_border_enable`, 'false'),
    command(`${row}_zindex_set_value`, depth),
  ];
  // The background row is put back to the full, uncropped picture, since an earlier composition
  // may have left it moved or scaled.
  const untouched = { position_x: 0, position_y: 0, scale_x: 100, scale_y: 100 };
  const uncropped = { crop_left_value: 0, crop_right_value: 0, crop_up_value: 0, crop_down_value: 0 };
  // The depths keep the rows apart: a at 2 and b at 1 lie before the background c at 0, and d goes
  // behind it at -1.
  return {
    output,
    commands: [
      command('select_effect_mode', undefined, 1000),
      ...box('a', 'input2', 'area2', 2),
      ...box('b', 'input1', 'area1', 1),
      command('c_row_named_input', '{{background}}'),
      command('c_positioning_and_crop_enable', 'true', 1000),
      ...Object.entries({ ...untouched, ...uncropped }).map(([name, value]) => command(`c_${name}`, value)),
      command('c_zindex_set_value', 0),
      command('d_zindex_set_value', -1),
    ],
  };
}

/** The commands of a recipe for one layout. Recorded ones come from outside and may only build on their output. */
export function filled({ output, commands }: LayoutRecipe, model: VisualLayoutModel): ShortcutCommand[] {
  // The declared type proves nothing for a recorded recipe, so its shape is tested before `length`
  // or any field is relied on.
  const isList = Array.isArray(commands) && commands.every(isRecord);
  if (!isList || commands.length < 1 || commands.length > MOST_COMMANDS) {
    throw new Error('Invalid recorded layout commands');
  }
  const values = placeholdersOf(model);
  const used = new Set<string>();
  const look = (token: string): string | number => {
    const value = values.get(token);
    // Compares with undefined because 0 is a valid value, for instance for a crop.
    if (value === undefined) throw new Error(`Unknown layout placeholder: ${token}`);
    used.add(token);
    return value;
  };
  const filledCommands = commands.map(({ name, params, delayMs = 0 }) => {
    // The underscore right after the output matters: for `me1` it admits `me1_place` but not
    // `me10_place`.
    if (!new RegExp(`^${output}_[a-z\\d_]+$`).test(name)) {
      throw new Error('Recorded commands must target only the mapped layout output');
    }
    // Written as a negated range so that NaN, for which every comparison is false, is refused too.
    if (typeof delayMs !== 'number' || !(delayMs >= 0 && delayMs <= LONGEST_DELAY_MS)) {
      throw new Error('Invalid command settling time');
    }
    const given = Object.entries(recordOf(params));
    return commandOf(
      name,
      Object.fromEntries(given.map(([key, value]) => [key, parameter(key, value, look)])),
      delayMs,
    );
  });
  // Has to wait for the last command, since a recipe may spread its placeholders over several of
  // them.
  checkUse(used);
  return filledCommands;
}

/**
 * Sources and background go by their bare names, such as `input1`, and geometry by area, such as
 * `area2.cropLeft`. What is text here and what is a number decides later which values a numeric
 * binding accepts.
 */
function placeholdersOf({ sources, background, geometry }: VisualLayoutModel): Map<string, string | number> {
  const { width, height } = geometry.resolution;
  const ofArea = ({ id, source, centerX, centerY, scaleX, scaleY, crop }: LayoutArea) =>
    Object.entries({
      ...source,
      scaleX,
      scaleY,
      centerX,
      centerY,
      centerXFraction: centerX / width,
      centerYFraction: centerY / height,
      cropLeft: crop.left,
      cropRight: crop.right,
      cropTop: crop.top,
      cropBottom: crop.bottom,
      sourceName: id === 'area1' ? sources.input1 : sources.input2,
    }).map(([key, value]): [string, string | number] => [`${id}.${key}`, value]);
  return new Map([...Object.entries({ ...sources, background }), ...geometry.areas.flatMap(ofArea)]);
}

function parameter(key: string, value: unknown, look: (token: string) => string | number): string {
  // `name` is reserved because the query already carries the command's own name under that key.
  if (!/^[a-z][a-z\d_]*$/i.test(key) || key === 'name') throw new Error('Invalid recorded command parameter');
  if (isRecord(value)) return bound(value, look);
  if (typeof value === 'number') {
    if (!Number.isFinite(value)) throw new Error('Invalid numeric command parameter');
    return String(value);
  }
  // Booleans, null and lists end here as well; a recipe has to write `'true'` as text.
  if (typeof value !== 'string' || value.length > LONGEST_VALUE) throw new Error('Invalid recorded command parameter');
  const text = value.replace(/\{\{([a-z][a-z\d.]*)\}\}/gi, (_, token) => {
    const found = look(token);
    return typeof found === 'number' ? rounded(found, 9) : found;
  });
  // Looks at the filled text, so it finds both placeholders that were malformed, such as `{{ x
  // }}`, and braces that came in with a source's name.
  if (/\{\{|\}\}/.test(text)) throw new Error('Unknown source placeholder');
  return text;
}

/** A number of the geometry in the unit that the device wants. */
function bound(binding: Record<string, unknown>, look: (token: string) => string | number): string {
  const { value, scale = 1, offset = 0, precision = 9 } = binding;
  // The value must be exactly one placeholder with nothing around it. Anything else leaves `token`
  // undefined and fails the number check below.
  const [, token] = /^\{\{([a-z][a-z\d.]*)\}\}$/i.exec(String(value)) ?? [];
  const number = token && look(token);
  // NaN and Infinity fail the comparison, so no separate test is needed.
  const isFactor = (factor: unknown): factor is number =>
    typeof factor === 'number' && Math.abs(factor) <= LARGEST_FACTOR;
  const isPrecision = Number.isInteger(precision) && Number(precision) >= 0 && Number(precision) <= 12;
  // A placeholder that stands for text, such as `{{input1}}`, is refused here, since it can't be
  // scaled.
  if (typeof number !== 'number' || !isFactor(scale) || !isFactor(offset) || !isPrecision) {
    throw new Error('Invalid numeric geometry binding');
  }
  return rounded(number * scale + offset, Number(precision));
}

/**
 * Converting back to a number drops the zeros that `toFixed` pads with: 50 at precision 6 is sent
 * as "50", not "50.000000".
 */
const rounded = (value: number, precision: number) => String(Number(value.toFixed(precision)) || 0);

/** A recipe that leaves something as it is would show another picture than the one that was asked for. */
function checkUse(used: Set<string>): void {
  for (const key of ['input1', 'input2', 'background']) {
    if (!used.has(key)) throw new Error(`Recorded layout commands must bind {{${key}}}`);
  }
  for (const area of ['area1', 'area2']) {
    const any = (...keys: string[]) => keys.some((key) => used.has(`${area}.${key}`));
    const all = (...keys: string[]) => keys.every((key) => used.has(`${area}.${key}`));
    // Across and down may use different units, as long as each is bound once.
    const isPlaced = any('x', 'centerX', 'centerXFraction') && any('y', 'centerY', 'centerYFraction');
    // Size needs a matching pair: `width` together with `scaleY` doesn't count.
    const isSized = all('width', 'height') || all('scaleX', 'scaleY');
    if (isPlaced && isSized && all(...CROPS)) continue;
    throw new Error(
      `Device profile must apply Torva position, size and all crop dimensions for ${area}. Static layout recalls are not supported.`,
    );
  }
}
