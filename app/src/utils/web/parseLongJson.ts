import { randomUUID } from 'node:crypto';
import { setImmediate } from 'node:timers/promises';
import { countValues, parseForeignJson } from '../looseValues.ts';

const SLICE_BYTES = 64 * 1024;

const [QUOTE, BACKSLASH, COMMA] = [...Buffer.from('"\\,')];
const OPENING = new Set(Buffer.from('[{'));
const CLOSING = new Set(Buffer.from(']}'));
const [LIST] = Buffer.from('[');

/** Where a long list of the outermost object lies, and where it can be cut: before its first entry, at commas, at its end. */
type Cuts = number[];

/** The value of a long JSON text. The long lists in its outermost object are read a slice at a time, and other work comes in between. */
export async function parseLongJson(json: Buffer, mostValues: number): Promise<unknown> {
  const lists = await longListsIn(json);
  const mark = randomUUID();
  let rest = '';
  let end = 0;
  for (const [index, cuts] of lists.entries()) {
    rest += `${json.toString('utf8', end, cuts[0])}"${mark}",${index}`;
    end = cuts.at(-1)!;
  }
  rest += json.toString('utf8', end);
  // What no slice has is parsed in one go, and has as much as a slice may.
  const value = parseForeignJson(rest);
  let room = mostValues;
  for (const list of Object.values(value ?? {})) {
    if (!Array.isArray(list) || list[0] !== mark) continue;
    const cuts = lists[list[1]]!;
    list.length = 0;
    for (const [index, cut] of cuts.slice(1).entries()) {
      await setImmediate();
      const slice = `[${json.toString('utf8', cuts[index]! + Number(index > 0), cut)}]`;
      room -= countValues(slice, room);
      if (room < 0) throw new SyntaxError('The JSON holds too many values');
      const entries = parseForeignJson(slice) as unknown[];
      if (entries.length === 0) throw new SyntaxError('A list of the JSON ends with a comma');
      list.push(...entries);
    }
  }
  return value;
}

async function longListsIn(json: Buffer): Promise<Cuts[]> {
  const lists: Cuts[] = [];
  let cuts: Cuts | null = null;
  let depth = 0;
  let pause = SLICE_BYTES;
  for (let at = 0; at < json.length; at += 1) {
    const sign = json[at]!;
    if (sign === QUOTE) at = endOfText(json, at);
    else if (OPENING.has(sign)) {
      depth += 1;
      if (depth === 2) cuts = sign === LIST ? [at + 1] : null;
    } else if (CLOSING.has(sign)) {
      if (depth === 2 && cuts && cuts.length > 1) lists.push([...cuts, at]);
      depth -= 1;
    } else if (sign === COMMA && depth === 2 && cuts && at - cuts.at(-1)! > SLICE_BYTES) cuts.push(at);
    if (at < pause) continue;
    pause = at + SLICE_BYTES;
    await setImmediate();
  }
  return lists;
}

/** The place of the quote that ends a text; the end of everything where none does. */
function endOfText(json: Buffer, start: number): number {
  for (let end = json.indexOf(QUOTE!, start + 1); end > 0; end = json.indexOf(QUOTE!, end + 1)) {
    let escapes = 0;
    while (json[end - 1 - escapes] === BACKSLASH) escapes += 1;
    if (escapes % 2 === 0) return end;
  }
  return json.length;
}
