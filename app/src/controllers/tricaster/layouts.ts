/*
 * Builds layouts on a switcher and serves small pictures of the PIP States saved there. A layout
 * request passes the ownership and switcher checks, then waits in a queue for its device and is
 * run by the code for that kind of switcher. Pictures don't use the queue: they come from the
 * previews if possible and otherwise from the device itself.
 */
import type { LayoutAnswer } from '../../../shared/switchers.ts';
import { failureText } from '../../services/switchers/networkDiagnostics.ts';
import { sourceTypeOf } from '../../services/switchers/sourceTypes.ts';
import type { TricasterConnection } from '../../services/switchers/TricasterConnectionService.ts';
import { fetchPipPicture } from '../../services/switchers/tricaster/device.ts';
import { executeVisualLayout } from '../../services/switchers/tricaster/executeLayout.ts';
import { isPipState } from '../../services/switchers/tricaster/pipStates.ts';
import { refusal } from '../../utils/errors.ts';
import { asText, recordOf } from '../../utils/looseValues.ts';
import { bodyOf } from '../answers.ts';
import { proxying } from './failures.ts';
import { sendPicture } from './previews.ts';
import { isSwitcher } from './switchers.ts';
import type { TricasterConnectionController } from './TricasterConnectionController.ts';

const PIP_PICTURE = { width: 480, quality: 75 };

/** Layouts of several sources, built on a switcher, and the pictures of those that were saved there. */
export function layoutRoutes(sources: TricasterConnectionController) {
  const { service, switchers, layoutQueues, previews } = sources;

  /** Each layout leaves the switcher as the next one expects it. */
  function buildInTurn(connection: TricasterConnection, request: Record<string, unknown>): Promise<LayoutAnswer> {
    // Taken before the queue, so time measured from it includes the wait behind earlier layouts.
    const askedAt = performance.now();
    const isAtem = sourceTypeOf(connection) === 'blackmagic_atem';
    // The queue goes by address, not by connection id, so two stored connections to the same
    // device still take turns.
    return layoutQueues.run(connection.url, () =>
      isAtem
        ? switchers.executeAtemLayout(connection, request, askedAt)
        : executeVisualLayout(connection, request, askedAt),
    );
  }

  return {
    executeVisualLayout: proxying('Could not recall visual layout', async (request, response) => {
      const connection = sources.getOwnedConnection(request);
      if (!isSwitcher(connection)) throw refusal('This device does not support visual layouts');
      const { layout } = bodyOf(request);
      // Failures of the build are answered here, as a 400 with their own words, and don't reach
      // proxying. The refusals above the try do.
      try {
        const answer = await buildInTurn(connection, recordOf(layout));
        service.updateLastConnected(connection.id);
        response.json(answer);
      } catch (error) {
        const told = failureText(error) || 'Could not recall visual layout';
        console.warn(`[TriCaster layout] ${told}`);
        response.status(400).json({ success: false, error: told });
      }
    }),

    pipStateThumbnail: proxying('Failed to fetch PIP State thumbnail', async (request, response) => {
      const connection = sources.getOwnedConnection(request);
      const output = asText(request.query.output).toLowerCase();
      const preset = asText(request.query.preset);
      // The output was put in lower case before this check, but the preset must match as it was
      // sent.
      if (!isPipState(output, preset)) throw refusal('Invalid PIP State');
      const path = asText(request.query.path).trim();
      // An empty path skips the previews. If they fail or have nothing, the device is asked; a
      // failure there isn't caught here and goes to proxying.
      const picture =
        (path && (await previews.picture(connection, path, PIP_PICTURE, { prefersFrame: true }).catch(() => null))) ||
        (await fetchPipPicture(connection, output, preset));
      // A browser may keep the picture for 60 seconds, so a PIP State saved anew can show its old
      // picture that long.
      if (picture) sendPicture(response, picture, { 'Cache-Control': 'private, max-age=60' });
      else response.status(404).end();
    }),
  };
}
