/*
 * Carries out a layout request on a TriCaster: it reads the inputs and the state, plans the
 * shortcuts, builds the picture on an output that is off air and then puts that output on Preview
 * or Program. Each shortcut of the build goes through one Desk, which has the ProgramWatch check
 * Program first and keeps the switcher's answer. A source that doesn't stick ends the run before
 * routing, while a geometry that reads back differently only adds a warning to the answer. Routing
 * comes last, so that a failed build leaves the destination as it was.
 */
import { setTimeout } from 'node:timers/promises';
import type { LayoutAnswer } from '../../../../shared/switchers.ts';
import { messageOf } from '../../../utils/errors.ts';
import { busesOf } from '../Bus.ts';
import { buildTricasterNetworkDiagnostic } from '../networkDiagnostics.ts';
import type { TricasterConnection } from '../TricasterConnectionService.ts';
import { formatTricasterResponseDetail } from '../transport.ts';
import {
  busLineTo,
  fetchShortcutValues,
  fetchSwitcherState,
  getTricasterSwitcherInputs,
  sendTricasterShortcut,
  withMixEffects,
} from './device.ts';
import { commandOf, type ShortcutAssignment, type ShortcutCommand, type VisualLayoutPlan } from './layoutPlan.ts';
import type { ShortcutValues } from './liveState.ts';
import { ProgramWatch } from './ProgramWatch.ts';
import { buildLayoutPlan } from './TricasterLayoutAdapter.ts';
import { type Mismatch, reportedCommands, verifyNativeLayoutState } from './verifyLayout.ts';

/**
 * Shared by the source check, the readback and the route confirmation: each of them looks at most
 * four times.
 */
const ROUNDS = 4;
const AFTER_ASSIGNMENT_MS = 350;
const BEFORE_READBACK_MS = 1000;
const BETWEEN_READBACKS_MS = 500;
const BETWEEN_CONFIRMATIONS_MS = 100;
const UNCHANGED = 'Destination was not changed.';

export type Pause = (ms: number) => Promise<unknown>;

/** A TriCaster while a layout is built on it. */
interface Desk {
  /** Nothing more is sent once the layout may be on air. */
  send(action: string, command: ShortcutCommand): Promise<void>;
  /** Makes sure that it isn't. */
  look(): Promise<void>;
  values(names: string[]): Promise<ShortcutValues | null>;
  /** What it said to a shortcut last. */
  said(name: string): string;
  pause: Pause;
}

/** Builds a layout on an output that nobody sees, and routes it only when it stands. */
export async function executeVisualLayout(
  connection: TricasterConnection,
  request: Record<string, unknown>,
  askedAt: number = performance.now(),
  pause: Pause = (ms) => setTimeout(ms),
): Promise<LayoutAnswer> {
  const capabilities = await getTricasterSwitcherInputs(connection, { withPresets: Boolean(request.pipState) });
  // Taken before the state is fetched, so that the watch gets a time no later than the state it
  // starts from.
  const since = performance.now();
  const state = await withMixEffects(connection, await fetchSwitcherState(connection));
  const plan = buildLayoutPlan(request, capabilities, state);
  const watch = new ProgramWatch(connection, plan, state, since);
  try {
    const desk = deskOf(connection, watch, pause);
    await watch.assertOffAir();
    await prepare(plan, desk);
    const warning = plan.native ? await warningOfReadback(plan, desk) : undefined;
    // The readback may have waited 2.5 seconds in pauses alone, so Program is looked at once more
    // before the output is routed.
    await desk.look();
    const isRouted = await route(connection, plan, askedAt, pause);
    const { layout, destination } = plan;
    return {
      ...({ success: true, type: 'tricaster-layout', connectionId: connection.id, layout, destination } as const),
      ...(warning && { warning }),
      ...(!isRouted && { overtaken: true }),
    };
  } finally {
    // Also reached when the build or the routing throws, so the watch never outlives the request.
    watch.stop();
  }
}

function deskOf(connection: TricasterConnection, watch: ProgramWatch, pause: Pause): Desk {
  const said = new Map<string, string>();
  return {
    look: () => watch.look(),
    values: (names) => fetchShortcutValues(connection, names),
    said: (name) => said.get(name) ?? '',
    pause,
    // The check comes before each single shortcut, not once per batch, because Program can change
    // during the pauses between them.
    send: async (action, { query, delayMs }) => {
      await watch.assertOffAir();
      const answer = await sendTricasterShortcut(connection, action, query);
      // Every command needs a name in its query, which commandOf puts there. A repeated shortcut
      // replaces its earlier answer.
      said.set(query.get('name')!, formatTricasterResponseDetail(answer));
      if (delayMs > 0) await pause(delayMs);
    },
  };
}

async function prepare(plan: VisualLayoutPlan, desk: Desk): Promise<void> {
  await sendAll(plan.commands, 'prepare PiP layout', desk);
  await assertAssigned(plan.sourceAssignments, ['assign PIP source', 'PIP sources'], desk);
  // Without transfer commands there is no copy to make, and the output assignments aren't checked
  // either.
  if (plan.transferCommands.length === 0) return;
  await desk.look();
  await sendAll(plan.transferCommands, 'take PREVIZ composition to output M/E', desk);
  await assertAssigned(plan.outputAssignments, ['assign output M/E source', 'output M/E sources'], desk);
}

async function sendAll(commands: ShortcutCommand[], action: string, desk: Desk): Promise<void> {
  try {
    // One at a time, since later shortcuts build on earlier ones; the first failure leaves the
    // rest unsent.
    for (const command of commands) await desk.send(action, command);
  } catch (error) {
    // A recognised network failure is told in the words of its diagnostic; any other error keeps
    // its own message.
    const away = buildTricasterNetworkDiagnostic(error)?.body.error;
    throw new Error(`${away ? `${away}.` : messageOf(error)} ${UNCHANGED}`);
  }
}

/** Some models take a source only when they are told again. */
async function assertAssigned(
  assignments: ShortcutAssignment[],
  [action, what]: [action: string, what: string],
  desk: Desk,
): Promise<void> {
  const names = assignments.map(({ name }) => name);
  // With no assignments the loop is skipped and nothing is read. Otherwise there are up to four
  // reads with three resends between them, as the fourth failed read throws.
  for (let round = 1; names.length > 0; round += 1) {
    // A failed read counts as a round in which every source is missing, so all of them are sent
    // again.
    const values = await desk.values(names).catch(() => null);
    const missing = assignments.filter(({ name, value }) => values?.[name]?.toLowerCase() !== value.toLowerCase());
    if (missing.length === 0) return;
    if (round === ROUNDS) {
      const lost = missing.map(({ name }) => name).join(', ');
      throw new Error(`TriCaster did not retain the selected ${what} (${lost}). ${UNCHANGED}`);
    }
    const again = missing.map(({ name, value }) => commandOf(name, { value }));
    await sendAll(again, action, desk);
    await desk.pause(AFTER_ASSIGNMENT_MS);
  }
}

/** Compares what the switcher reports; a difference is told to the operator, who sees the picture. */
async function warningOfReadback(plan: VisualLayoutPlan, desk: Desk): Promise<string | undefined> {
  const names = reportedCommands(plan).map(({ query }) => query.get('name')!);
  let mismatch: Mismatch | null = null;
  for (let round = 1; round <= ROUNDS; round += 1) {
    await desk.pause(round === 1 ? BEFORE_READBACK_MS : BETWEEN_READBACKS_MS);
    // A failed read becomes a mismatch without a command: there is nothing to send again, so the
    // next round just reads once more.
    mismatch = await desk.values(names).then(
      (values) => verifyNativeLayoutState(plan, values),
      (error) => ({ text: messageOf(error) }),
    );
    if (!mismatch) return undefined;
    const { command } = mismatch;
    // Only a failed resend ends the rounds early. That includes a refusal by the off-air check,
    // which isn't lost: the caller looks again before it routes.
    const isSent =
      round === ROUNDS ||
      !command ||
      (await desk.send('prepare PiP layout', command).then(
        () => true,
        () => false,
      ));
    if (!isSent) break;
  }
  // Never null here, because a round without a mismatch has already returned.
  const { command, text } = mismatch!;
  const detail = command && desk.said(command.query.get('name')!);
  const warning = `TriCaster state readback did not confirm the layout (${text}).${detail ? ` TriCaster response: ${detail}` : ''}`;
  console.warn(`[TriCaster layout] ${warning} Routing the successfully executed layout anyway.`);
  return warning;
}

/** False when something newer was put on the bus meanwhile. */
async function route(
  connection: TricasterConnection,
  { output, destination, route }: VisualLayoutPlan,
  askedAt: number,
  pause: Pause,
): Promise<boolean> {
  const bus = busesOf(connection)[destination];
  const line = busLineTo(connection, destination, ['route PiP layout', route]);
  // The bus gets the time of the request and may turn the line down; then there is nothing to
  // confirm.
  if (!(await bus.route(askedAt, output, line))) return false;
  for (let round = 1; round <= ROUNDS; round += 1) {
    if (round > 1) await pause(BETWEEN_CONFIRMATIONS_MS);
    const state = await fetchSwitcherState(connection);
    const routed = destination === 'preview' ? state?.previewSource : state?.mainSource;
    // The report is lowered first, so "V2" confirms the output "v2".
    if (routed?.toLowerCase() === output) return true;
    // Asked only after a mismatch: a newer request on the bus explains the other source, so this
    // is an answer and not an error.
    if (bus.isOvertaken(askedAt)) return false;
  }
  throw new Error(
    `TriCaster did not route ${output.toUpperCase()} to ${destination === 'preview' ? 'Preview' : 'Program'}.`,
  );
}
