/*
 * Gathers the readers of outside documents in one table, keyed by the task name that an order
 * carries. The parser process looks functions up in it, while the asking side needs only its type,
 * from which `parse` takes the arguments and result of each name. Most entries just turn bytes
 * into text before they call a parser.
 */
import { parseSourceToPairs } from '../services/dataSources/sourcePairs.ts';
import { parsePoolListing } from '../services/media/mediaServers/poolListing.ts';
import { renderRecordWaveform } from '../services/media/previews/recordWaveform.ts';
import { parseDdrPlaylist } from '../services/media/tricaster/ddrPlaylist.ts';
import { type ClipOwner, parseFilebrowser } from '../services/media/tricaster/filebrowser.ts';
import { parseTricasterSwitcherCapabilities } from '../services/switchers/tricaster/capabilities.ts';
import {
  parseMixEffects,
  parseShortcutStateValues,
  parseSwitcherState,
} from '../services/switchers/tricaster/liveState.ts';
import { parseStreamingActive } from '../services/switchers/tricaster/streamingState.ts';
import { examineGraphic } from '../services/templates/examineGraphic.ts';

interface NamedSource {
  id: number;
  name: string;
}

/**
 * Decodes as UTF-8: a leading byte order mark is dropped, and malformed bytes become replacement
 * characters instead of an error. It takes a plain `Uint8Array`, whose own `toString` would give a
 * list of numbers.
 */
const textOf = (document: Uint8Array) => new TextDecoder().decode(document);

/** Everything that the parser reads. Input and results are copied on their way. */
export const tasks = {
  sourcePairs: parseSourceToPairs,
  graphic: examineGraphic,
  // Several documents make up one answer; each is decoded by itself and their order is kept.
  tricaster: (documents: Uint8Array[], connection: NamedSource) =>
    parseTricasterSwitcherCapabilities(documents.map(textOf), connection),
  switcherState: (document: Uint8Array) => parseSwitcherState(textOf(document)),
  mixEffects: (document: Uint8Array) => parseMixEffects(textOf(document)),
  shortcutValues: (document: Uint8Array, names: string[]) => parseShortcutStateValues(textOf(document), names),
  streamingActive: (document: Uint8Array) => parseStreamingActive(textOf(document)),
  poolListing: (document: Uint8Array, connection: NamedSource) => parsePoolListing(textOf(document), connection),
  filebrowser: (document: Uint8Array, owner: ClipOwner, except: string[]) =>
    parseFilebrowser(textOf(document), owner, except),
  recordWaveform: renderRecordWaveform,
  ddrPlaylist: (document: Uint8Array, connection: NamedSource) => parseDdrPlaylist(textOf(document), connection),
};
