import { gather } from '../../../shared/gather.ts';
import { hosted } from '../../../shared/hosted.ts';
import { inOrder } from '../../../shared/inOrder.ts';
import { say } from '../../../shared/notices.ts';
import { remindTeam, whenTold } from '../air/teamAir.ts';
import { desk } from '../desk.ts';
import { clock, stage, stateNow } from '../devices/stage.ts';
import { answerForTeam } from './teamAnswer.ts';

/** The answer tells whether this account is still in the team: the switch must not say so for longer. */
const ALIVE_MS = 4000;
const REMIND_MS = 10_000;

const tellSoon = gather(tellTeam, 200);

/**
 * While the team broadcast is on, the team's stage timers and prompters show what those of the studio do. This also
 * tells the hosted service whether the team is on air.
 */
export function keepTeamStage(): void {
  stage.subscribe(tellSoon);
  setInterval(tellSoon, ALIVE_MS);
  setInterval(remindTeam, REMIND_MS);
  let { team } = desk.get();
  desk.subscribe(() => {
    const before = team;
    ({ team } = desk.get());
    if (team.on && !before.on) tellSoon();
    if (!team.on && before.on) road(() => leaveTeam(before.token));
  });
}

/** A graphic that is still on its way would stay there for good. */
async function leaveTeam(teamBroadcastToken: string): Promise<void> {
  await whenTold();
  await send({ teamBroadcastToken, active: false });
}

/** One message at a time: an "off" must not be overtaken by the "on" before it. */
const road = inOrder();

let isWaiting = false;

function tellTeam(): void {
  // What waits already tells the newest state.
  if (isWaiting) return;
  isWaiting = true;
  road(async () => {
    isWaiting = false;
    const { team } = desk.get();
    if (!team.on) return;
    const { arrangement, steering } = stage.get();
    const prompter = steering && { ...steering, age: clock.now() - steering.generatedAt };
    const state = { ...stateNow(), arrangement, ...(prompter && { prompter }) };
    await send({ teamBroadcastToken: team.token, active: true, state });
  });
}

let isCutOff = false;

/** Told again and again while the broadcast is on, so a failure is only news the first time. */
async function send(update: { teamBroadcastToken: string; active: boolean; state?: object }): Promise<void> {
  const result = await answerForTeam(update.teamBroadcastToken, hosted.sendTeamStageTimerUpdate(update));
  if (result.isOver) return;
  const problem = result.success ? null : result.error;
  if (problem && !isCutOff) {
    say({ text: `The team's stage timers and prompters hear nothing: ${problem}`, problem: true });
  }
  isCutOff = problem !== null;
}
