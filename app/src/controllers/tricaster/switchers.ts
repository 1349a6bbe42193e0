/*
 * Tells which inputs a connection's switcher has, and puts one of them on program or preview. Both
 * requests refuse sources that are no switchers and then part by make. For a TriCaster, reading
 * the capabilities also fills knownInputs, where a cut looks up its input before the command goes
 * to the bus. The last contact is noted only once the device's part has succeeded.
 */
import type { Destination, RouteAnswer, SwitcherCapabilities } from '../../../shared/switchers.ts';
import { busesOf } from '../../services/switchers/Bus.ts';
import { sourceTypeOf } from '../../services/switchers/sourceTypes.ts';
import type { TricasterConnection } from '../../services/switchers/TricasterConnectionService.ts';
import { busLineTo, getTricasterSwitcherInputs } from '../../services/switchers/tricaster/device.ts';
import { normalizeTricasterInputId } from '../../services/switchers/tricaster/inputs.ts';
import { busOf, routeOf } from '../../services/switchers/tricaster/layoutPlan.ts';
import { refusal } from '../../utils/errors.ts';
import { asText } from '../../utils/looseValues.ts';
import { bodyOf } from '../answers.ts';
import { proxying } from './failures.ts';
import type { TricasterConnectionController } from './TricasterConnectionController.ts';

/** What a switcher offers, and cuts to its Program and Preview. */
export function switcherRoutes(sources: TricasterConnectionController) {
  const { service, switchers, knownInputs } = sources;

  async function capabilitiesOf(connection: TricasterConnection): Promise<SwitcherCapabilities> {
    if (sourceTypeOf(connection) === 'blackmagic_atem') return switchers.getAtemCapabilities(connection);
    const capabilities = await getTricasterSwitcherInputs(connection);
    knownInputs.remember(connection, capabilities);
    return capabilities;
  }

  async function cutTricaster(
    connection: TricasterConnection,
    named: string,
    destination: Destination,
  ): Promise<RouteAnswer> {
    // Taken before the lookup, which may have to wait. Taken later, an old cut with a slow lookup
    // would pass for newer than one asked for after it.
    const askedAt = performance.now();
    const id = normalizeTricasterInputId(named);
    // A name that gives no id skips the lookup and is refused like an unknown input.
    const input = id && (await knownInputs.find(connection, id));
    if (!input) throw refusal(`TriCaster input ${named} is not available`);
    const line = busLineTo(connection, destination, ['route input', routeOf(id, destination)]);
    // A false result means that a newer cut took precedence. That still counts as success,
    // answered with overtaken in place of the command.
    const isRouted = await busesOf(connection)[destination].route(askedAt, id, line);
    return {
      ...({ success: true, type: 'tricaster', connectionId: connection.id, input, destination } as const),
      ...(isRouted ? { command: busOf(destination) } : { overtaken: true }),
    };
  }

  return {
    switcherCapabilities: proxying('Failed to discover switcher inputs', async (request, response) => {
      const connection = switcherOf(sources.getOwnedConnection(request));
      const capabilities = await capabilitiesOf(connection);
      service.updateLastConnected(connection.id);
      response.json({ success: true, capabilities });
    }),

    routeSwitcherInput: proxying('Failed to route switcher input', async (request, response) => {
      const connection = sources.getOwnedConnection(request);
      const { inputId, input, destination: wanted } = bodyOf(request);
      // An empty or zero inputId falls through to input. Numbers are accepted: 2 becomes "2".
      const named = asText(inputId || input).trim();
      if (!named) throw refusal('Switcher input is required');
      // Only preview, in any letter case, leads to preview; a missing or different value means
      // program.
      const destination = asText(wanted).toLowerCase() === 'preview' ? 'preview' : 'program';
      const isAtem = sourceTypeOf(switcherOf(connection)) === 'blackmagic_atem';
      const answer = isAtem
        ? await switchers.routeAtemInput(connection, named, destination)
        : await cutTricaster(connection, named, destination);
      service.updateLastConnected(connection.id);
      response.json(answer);
    }),
  };
}

function switcherOf(connection: TricasterConnection): TricasterConnection {
  if (isSwitcher(connection)) return connection;
  throw refusal('This connection is not a video switcher');
}

export const isSwitcher = (connection: TricasterConnection): boolean =>
  ['tricaster', 'blackmagic_atem'].includes(sourceTypeOf(connection));
