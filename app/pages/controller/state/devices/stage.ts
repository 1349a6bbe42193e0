import {
  arrangementFrom,
  leftAt,
  onTheSameCount,
  type StageState,
  type StageTimerLayout,
  type Steering,
  stageStateFrom,
  steeringFrom,
  type Timer,
  type Told,
} from '../../../../shared/stage.ts';
import { Prompter } from '../../../prompter/Prompter.ts';
import { gather } from '../../../shared/gather.ts';
import { ServerClock } from '../../../shared/ServerClock.ts';
import { createStore } from '../../../shared/store.ts';
import { scriptOf } from '../../model/script.ts';
import { obeys } from '../air/remote.ts';
import { desk } from '../desk.ts';
import { socket } from '../events.ts';

interface Stage {
  told: StageState & Told;
  arrangement: StageTimerLayout;
  steering: (Steering & Told) | null;
}

const NOTHING: StageState = {
  timer: { length: 0, left: 0, running: false, warnAt: 60 },
  message: '',
  onAir: '',
  next: '',
  script: [],
  changedAt: 0,
};

/** What the stage timers and prompters show. Every controller of the studio keeps the same. */
export const stage = createStore<Stage>({
  told: { ...NOTHING, generatedAt: 0 },
  arrangement: { layout: 'classic', sizing: null },
  steering: null,
});

export const clock = ServerClock.forDisplays(socket);
export const timeLeft = () => leftAt(stage.get().told, clock.now());

// ---- what the operator does

export const setTimer = (change: Partial<Timer>) => order(() => ({ timer: timerWith(change) }));
const timerWith = (change: Partial<Timer>): Timer => ({ ...stage.get().told.timer, left: timeLeft(), ...change });

/** From now on, if the time is over already. */
export const addMinutes = (minutes: 1 | -1) =>
  order(() => {
    const { length } = stage.get().told.timer;
    const left = Math.max(0, Math.max(0, timeLeft()) + minutes * 60);
    return { timer: timerWith({ left, length: length || left }) };
  });

export const showMessage = (message: string) => order(() => ({ message }));
export const arrange = (arrangement: StageTimerLayout) => socket.emit('stage-timer:layout-update', arrangement);

/** A prompter like any other, for the picture in the controller; it steers all of them. */
export const prompterPicture = document.createElement('div');
export const prompter = new Prompter(
  prompterPicture,
  clock,
  (steering) => socket.emit('prompter:local-update', steering),
  () => socket.connected,
);

/** What was ordered before this page had heard how the displays stand: it tells them all of that again. */
const waiting: (() => Partial<StageState>)[] = [];

function order(change: () => Partial<StageState>): void {
  if (isAware) tell(change(), Math.max(Date.now(), stage.get().told.changedAt + 1));
  else waiting.push(change);
}

function tell(change: Partial<StageState> = {}, changedAt = stage.get().told.changedAt): void {
  const state = { ...stateNow(), ...change, changedAt };
  keep({ ...state, generatedAt: clock.now() });
  if (socket.connected) socket.emit('stage-timer:local-update', state);
}

/** All of it as it stands at this moment. */
export function stateNow(): StageState {
  const { timer, message, onAir, next, script, changedAt } = stage.get().told;
  return { timer: { ...timer, left: timeLeft() }, message, onAir, next, script, changedAt };
}

function keep(told: StageState & Told): void {
  stage.set({ told });
  prompter.show(told.script);
}

// ---- what the studio's controllers and displays say

/** The server and this page know the same of the displays. */
let isAware = false;

function beAware(): void {
  isAware = true;
  waiting.splice(0).forEach(order);
}

/** Keeps this controller in step with the studio's displays, and them with the rundown. */
export function followStage(): void {
  socket.on('connect', remindServer);
  socket.on('disconnect', () => {
    isAware = false;
    prompter.isAware = false;
  });
  socket.on('stage-timer:update', (said) => {
    const state = stageStateFrom(said);
    // What the displays can't read, they have to be told anew.
    if (!state) return tell();
    if (state.transport !== 'local') return;
    clock.hear(state.generatedAt);
    const { told } = stage.get();
    // Another controller spoke before it had heard of the last order.
    if (state.changedAt < told.changedAt) tell();
    else keep(onTheSameCount(told, state));
    beAware();
  });
  socket.on('stage-timer:layout', (said) => stage.set({ arrangement: arrangementFrom(said) }));
  socket.on('prompter:update', (said) => {
    const steering = steeringFrom(said);
    if (steering.transport !== 'local') return;
    clock.hear(steering.generatedAt);
    stage.set({ steering });
    prompter.follow(steering, steering.generatedAt);
  });
  desk.subscribe(gather(tellRundown, 250));
}

/** The server forgets when it ends, and learns it again from here. */
async function remindServer(): Promise<void> {
  await clock.look();
  prompter.catchUp();
  if (isAware) return;
  arrange(stage.get().arrangement);
  tell();
  beAware();
}

let known = '';

/**
 * Only what changed here is told: two accounts with rundowns of their own must not answer each other for ever. Each
 * window prepares a next graphic of its own; the one that was used last says which it is.
 */
export async function tellRundown(): Promise<void> {
  if (desk.get().turn === null || !socket.connected) return;
  const isInUse = await obeys();
  const { next: ownNext, ...shared } = scriptOf(desk.get());
  const rundown = isInUse ? { ...shared, next: ownNext } : shared;
  const text = JSON.stringify(rundown);
  if (text === known) return;
  known = text;
  const { onAir, next, script } = stage.get().told;
  const told = { onAir, next, script };
  if (JSON.stringify({ ...told, ...rundown }) !== JSON.stringify(told)) tell(rundown);
}
