import { setTimeout as pause } from 'node:timers/promises';
import type { Destination, SwitcherInput, TricasterCapabilities } from '../../../../shared/switchers.ts';
import { parse } from '../../../parser/parse.ts';
import { messageOf } from '../../../utils/errors.ts';
import { within } from '../../../utils/turns/within.ts';
import type { Picture } from '../../media/sources/MediaSource.ts';
import type { BusLine } from '../Bus.ts';
import type { TricasterConnection } from '../TricasterConnectionService.ts';
import { fetchTricaster, formatTricasterResponseDetail, type TricasterResponse } from '../transport.ts';
import { type Discovery, parseTricasterSwitcherCapabilities } from './capabilities.ts';
import { guessedInputs } from './inputs.ts';
import { shownOn } from './layoutPlan.ts';
import type { MixEffects, ShortcutValues, SwitcherState } from './liveState.ts';
import { discoverSessionPipStates } from './sessionPresets.ts';

const DOCUMENTS = [
  '/v1/version',
  '/v1/dictionary?key=tally',
  '/v1/dictionary?key=switcher',
  '/v1/dictionary?key=shortcut_states',
  '/v1/dictionary?key=switcher_ui_effects',
];
/** More than any switcher tells. To pass on even more at once would hold up the pictures. */
const MOST_BYTES = 8 * 1024 * 1024;
const READING_MS = 5000;
const SHORTCUT_MS = 4000;
const STATE_MS = 4000;
/** A cut that was taken is told a moment later. */
const AFTER_CUT_MS = 200;
/** How long one that was there is waited for: it may have taken a cut before it went. */
const BACK_MS = 4000;
const PICTURE = { timeoutMs: 4000, maxBytes: 3 * 1024 * 1024 };
const LEAST_PICTURE_BYTES = 64;

/** What came of asking for a document: it, or the status with which it was refused, or nothing yet. */
interface Reading {
  document?: Buffer;
  refusal?: number;
}

/** What a TriCaster offers. One that doesn't answer offers a guess, with `discovered` false. */
export async function getTricasterSwitcherInputs(
  connection: TricasterConnection,
  { withPresets = true } = {},
): Promise<TricasterCapabilities> {
  const readings = await Promise.all(DOCUMENTS.map((path) => readDocument(connection, path)));
  const { session, ...told } = await read(connection, readings);
  const isWaitedFor = readings.some(({ document, refusal }) => !document && !refusal);
  const refusal = readings.find((reading) => reading.refusal)?.refusal;
  const capabilities = { ...told, isWaitedFor, ...(!told.discovered && refusal && { refusal }) };
  if (!withPresets) return capabilities;
  const pipStates = await discoverSessionPipStates(connection, session).catch((error) => {
    console.warn('[TriCaster PIP] Could not read session presets:', messageOf(error));
    return [];
  });
  return pipStates.length > 0 ? { ...capabilities, pipStates } : capabilities;
}

/** The input of that id as soon as one document names it; a switcher that tells nothing has those of the guess. */
export async function findTricasterInput(
  connection: TricasterConnection,
  id: string,
): Promise<SwitcherInput | undefined> {
  const readings = DOCUMENTS.map(async (path) => read(connection, [await readDocument(connection, path)]));
  const named = readings.map(async (reading) => {
    const { discovered, inputs } = await reading;
    return (discovered && inputs.find((input) => input.id === id)) || Promise.reject(new Error('not in this one'));
  });
  return Promise.any(named).catch(async () => {
    const all = await Promise.all(readings);
    return all.some(({ discovered }) => discovered) ? undefined : guessedInputs().find((input) => input.id === id);
  });
}

async function readDocument(connection: TricasterConnection, path: string): Promise<Reading> {
  const answer = await fetchTricaster(connection, path, { timeoutMs: READING_MS }).catch(() => undefined);
  if (!answer) return {};
  return answer.ok ? { document: answer.buffer } : { refusal: answer.status };
}

async function read({ id, name }: TricasterConnection, readings: Reading[]): Promise<Discovery> {
  const nothing = () => parseTricasterSwitcherCapabilities([], { id, name });
  const documents = readings.flatMap(({ document }) => (document?.length ? [document] : []));
  const sent = documents.filter((_, index) => bytesIn(documents.slice(0, index + 1)) <= MOST_BYTES);
  if (sent.length === 0) return nothing();
  return parse('tricaster', sent, { id, name }).catch((error) => {
    console.warn(`[TriCaster] Could not read what "${name}" offers:`, messageOf(error));
    return nothing();
  });
}

const bytesIn = (documents: Buffer[]) => documents.reduce((bytes, { length }) => bytes + length, 0);

/**
 * What is on Program and Preview now, or null when the switcher doesn't tell. It doesn't wait behind the clips and pictures
 * of the device: whoever builds a layout has to know at once what went on air.
 */
export async function fetchSwitcherState(
  connection: TricasterConnection,
  whileItIsRead: (reading: Promise<SwitcherState>) => void = () => {},
): Promise<SwitcherState | null> {
  try {
    const answer = await fetchTricaster(connection, '/v1/dictionary?key=switcher', { timeoutMs: STATE_MS });
    if (!answer.ok || answer.truncated) return null;
    const reading = parse('switcherState', answer.buffer);
    whileItIsRead(reading);
    return await reading;
  } catch (error) {
    console.warn('[TricasterConnectionController] Switcher state lookup failed:', messageOf(error));
    return null;
  }
}

/** The same with what stands in the M/Es. One that is on air must tell it, or nobody knows what the audience sees. */
export async function withMixEffects(
  connection: TricasterConnection,
  state: SwitcherState | null,
): Promise<SwitcherState | null> {
  const mixEffects = state && (await fetchMixEffects(connection).catch(() => null));
  if (mixEffects) return { ...state, mixEffects };
  return state && showsMixEffect(state) ? null : state;
}

export const showsMixEffect = (state: SwitcherState) => shownOn(state).some((source) => /^(V|ME)\d$/.test(source));

async function fetchMixEffects(connection: TricasterConnection): Promise<MixEffects | null> {
  const { buffer, truncated } = await fetchShortcutStates(connection);
  return truncated ? null : parse('mixEffects', buffer);
}

/** What the switcher reports of these controls. */
export async function fetchShortcutValues(
  connection: TricasterConnection,
  names: string[],
): Promise<ShortcutValues | null> {
  const { buffer } = await fetchShortcutStates(connection);
  return parse('shortcutValues', buffer, names);
}

async function fetchShortcutStates(connection: TricasterConnection): Promise<TricasterResponse> {
  const answer = await fetchTricaster(connection, '/v1/dictionary?key=shortcut_states', { timeoutMs: STATE_MS });
  if (!answer.ok) throw new Error(`TriCaster geometry state failed (${answer.status})`);
  return answer;
}

/** The picture of a saved composition. Each generation of the switcher has another address for it. */
export async function fetchPipPicture(
  connection: TricasterConnection,
  output: string,
  preset: string,
): Promise<Picture | undefined> {
  const addresses = [
    `/v1/icon?source=${output}&preset=${preset}&res=480`,
    `/v1/thumbnail?source=${output}&preset=${preset}`,
    `/v1/thumbnail?name=${output}&index=${preset}`,
  ];
  for (const path of addresses) {
    const answer = await fetchTricaster(connection, path, PICTURE).catch(() => undefined);
    const isPicture = answer?.ok && /^image\//i.test(answer.contentType) && answer.buffer.length > LEAST_PICTURE_BYTES;
    if (isPicture && !answer.truncated) return { bytes: answer.buffer, contentType: answer.contentType };
  }
  return undefined;
}

/** How a TriCaster is told to route a source, and asked what stands there; a refusal says what for. */
export const busLineTo = (
  connection: TricasterConnection,
  destination: Destination,
  [action, route]: [action: string, route: URLSearchParams],
): BusLine => ({
  send: () => sendTricasterShortcut(connection, action, route),
  read: async () => {
    const state = await stateAfterCut(connection);
    return state?.[destination === 'preview' ? 'previewSource' : 'mainSource'].toLowerCase();
  },
});

async function stateAfterCut(connection: TricasterConnection): Promise<SwitcherState | null> {
  let isOver = false;
  const look = async (): Promise<SwitcherState | null> => {
    await pause(AFTER_CUT_MS);
    return isOver ? null : ((await fetchSwitcherState(connection)) ?? look());
  };
  return within(BACK_MS, look(), () => {
    isOver = true;
    return null;
  });
}

/** Presses one of the named controls; the first parameter of the query is its name. */
export async function sendTricasterShortcut(
  connection: TricasterConnection,
  action: string,
  query: URLSearchParams,
): Promise<TricasterResponse> {
  const answer = await fetchTricaster(connection, `/v1/shortcut?${query}`, { timeoutMs: SHORTCUT_MS });
  if (!answer.ok) throw new Error(formatTricasterCommandFailure(action, query.get('name') ?? '', answer));
  return answer;
}

function formatTricasterCommandFailure(action: string, shortcut: string, answer: TricasterResponse): string {
  const detail = formatTricasterResponseDetail(answer);
  return `TriCaster rejected ${action} shortcut "${shortcut}" (HTTP ${answer.status})${detail && `: ${detail}`}`;
}
