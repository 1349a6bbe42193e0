/*
 * Asks a stored source for a sign of life and counts what it has, all in one answer shape. The
 * handler fetches the caller's connection, lets testOf pick a way of asking by source type, and
 * notes the time of contact when the result is ok. Whatever throws on the way ends in the shared
 * failure answer of proxying. A TriCaster reply brings its own ok and status, so an answer can say
 * success true and ok false.
 */
import type { SourceTest } from '../../../shared/switchers.ts';
import { mediaSourceOf } from '../../services/media/sources/index.ts';
import { recordLibraries } from '../../services/media/sources/recordLibrary.ts';
import { fetchDdrPlaylistClips } from '../../services/media/tricaster/dictionaries.ts';
import { sourceTypeOf } from '../../services/switchers/sourceTypes.ts';
import type { TricasterConnection } from '../../services/switchers/TricasterConnectionService.ts';
import { fetchTricaster } from '../../services/switchers/transport.ts';
import { getTricasterSwitcherInputs } from '../../services/switchers/tricaster/device.ts';
import { messageOf } from '../../utils/errors.ts';
import { proxying } from './failures.ts';
import type { TricasterConnectionController } from './TricasterConnectionController.ts';

/** One word is expected, but anything can be at that address. */
const LIVE = { timeoutMs: 5000, maxBytes: 256 * 1024 };

/** Asks a stored source whether it is there, and what it has. */
export function connectionTestRoutes(sources: TricasterConnectionController) {
  return {
    test: proxying('Failed to test media source', async (request, response) => {
      const connection = sources.getOwnedConnection(request);
      const result = await testOf(connection, sources);
      // Not every failed test throws, so the time is kept only for a result that passed.
      if (result.ok) sources.service.updateLastConnected(connection.id);
      response.json(result);
    }),
  };
}

async function testOf(connection: TricasterConnection, sources: TricasterConnectionController): Promise<SourceTest> {
  const type = sourceTypeOf(connection);
  if (type === 'blackmagic_atem') return testAtem(connection, sources);
  if (type === 'tricaster') return testTricaster(connection, sources);
  if (type === 'record_library') {
    const { total } = await recordLibraries.test(connection);
    const recordRoute = recordLibraries.routeStatus(connection);
    return { success: true, ok: true, sourceType: type, clipCount: total, recordRoute };
  }
  // The remaining types are tested by listing them: a listing that throws fails the test, and an
  // empty one passes with clipCount 0.
  const { clips } = await mediaSourceOf(connection).list(connection, { force: true });
  const found = { success: true, ok: true, status: 200, sourceType: type, clipCount: clips.length } as const;
  return type === 'local_folder' ? { ...found, live: false, folder: connection.url } : found;
}

async function testAtem(
  connection: TricasterConnection,
  { switchers }: TricasterConnectionController,
): Promise<SourceTest> {
  const capabilities = await switchers.getAtemCapabilities(connection);
  const { model, inputs } = capabilities;
  return { success: true, ok: true, sourceType: 'blackmagic_atem', model, inputCount: inputs.length, capabilities };
}

/** A TriCaster that is there passes, also when it tells nothing else. */
async function testTricaster(
  connection: TricasterConnection,
  { knownInputs }: TricasterConnectionController,
): Promise<SourceTest> {
  const { ok, status, text } = await fetchTricaster(connection, '/v1/live', LIVE);
  // Both lookups start only after the live request has been answered, and then run side by side.
  // clipsIn swallows its own failure, so it is the inputs lookup that can still fail the test
  // here.
  const [clips, capabilities] = await Promise.all([clipsIn(connection), getTricasterSwitcherInputs(connection)]);
  knownInputs.remember(connection, capabilities);
  // Spaces and case don't count: " TRUE " gives live true. Other text, such as a web page at that
  // address, gives live false and is handed on in liveText.
  const liveText = text.trim();
  return {
    success: true,
    ok,
    status,
    live: liveText.toLowerCase() === 'true',
    liveText,
    ddrCount: new Set(clips.map(({ ddr }) => ddr)).size,
    clipCount: clips.length,
    model: capabilities.model,
    inputCount: capabilities.inputs.length,
    capabilities,
  };
}

async function clipsIn(connection: TricasterConnection) {
  // An empty list lets the test go on with ddrCount and clipCount 0. The answer then looks like
  // that of a device without clips, and the warning tells the difference.
  try {
    return await fetchDdrPlaylistClips(connection);
  } catch (error) {
    console.warn('[TricasterConnectionController] DDR test lookup failed:', messageOf(error));
    return [];
  }
}
