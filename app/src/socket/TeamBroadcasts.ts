import type { Server } from 'socket.io';
import { isDesktopRuntime } from '../config/index.ts';
import { LatestMap } from '../utils/LatestMap.ts';
import { isRecord, lettersIn } from '../utils/looseValues.ts';
import { type PrompterState, prompterState, type StageTimerState, stageTimerState } from './displayStates.ts';
import type { HubSocket } from './hubState.ts';
import { teamRoom } from './rooms.ts';

/** In letters: anybody may have teams without number. Displays of one that was forgotten wait for its next update. */
const REMEMBERED = 100_000_000;

interface Shown {
  stageTimer?: StageTimerState;
  prompter?: PrompterState;
}

/** Which teams are live, and what their displays last showed. */
export class TeamBroadcasts {
  private readonly live = new Set<string>();
  private readonly shown = new LatestMap<string, Shown>(REMEMBERED, lettersIn);

  constructor(private readonly io: Server) {}

  /** True when that changes something. */
  setActive(token: string, active: boolean): boolean {
    if (!token) return false;
    const wasActive = this.live.has(token);
    if (active) {
      this.live.add(token);
    } else {
      this.live.delete(token);
      this.shown.delete(token);
    }
    if (active === wasActive) return false;
    const pages = this.io.to(teamRoom(token));
    pages.emit('broadcast:status', { active });
    // Pages without a token don't heed that: on a desktop they show its studio. Here a member sees nothing but the team.
    if (!active && !isDesktopRuntime()) pages.emit('clear:all', {});
    return true;
  }

  publishStageTimer(token: string | undefined, payload: unknown): boolean {
    if (!token || !isRecord(payload) || !this.live.has(token)) return false;
    const state = stageTimerState(payload, { teamToken: token });
    this.shown.set(token, { ...this.shown.get(token), stageTimer: state });
    this.io.to(teamRoom(token)).emit('stage-timer:update', state);
    return true;
  }

  publishPrompter(token: string | undefined, payload: unknown): void {
    if (!token || !isRecord(payload) || !this.live.has(token)) return;
    const state = prompterState(payload, { teamToken: token });
    this.shown.set(token, { ...this.shown.get(token), prompter: state });
    this.io.to(teamRoom(token)).emit('prompter:update', state);
  }

  /** What a team's render page must know as soon as it connects. */
  replay(socket: HubSocket, token: string): void {
    socket.emit('broadcast:status', { active: this.live.has(token) });
    const { stageTimer, prompter } = this.shown.get(token) ?? {};
    if (stageTimer) socket.emit('stage-timer:update', stageTimer);
    if (prompter) socket.emit('prompter:update', prompter);
  }
}
