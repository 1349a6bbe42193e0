import { isDesktopRuntime } from '../config/index.ts';
import { LatestMap } from '../utils/kept/LatestMap.ts';
import { isRecord, lettersIn } from '../utils/looseValues.ts';
import { type PrompterState, prompterState, type StageTimerState, stageTimerState } from './displayStates.ts';
import type { Heard, HubServer, HubSocket } from './hubState.ts';
import { teamRoom } from './rooms.ts';

/** In letters: anybody may have teams without number. Displays of one that was forgotten wait for its next update. */
const REMEMBERED = 100_000_000;

interface Shown {
  stageTimer?: StageTimerState;
  prompter?: PrompterState;
}

/** Who broadcasts tells it every few seconds; whoever is silent for so long doesn't any more. */
const SILENT_MS = 30_000;

/** Which teams are live, who broadcasts to them, and what their displays last showed. */
export class TeamBroadcasts {
  /** When each account that broadcasts to a team was last heard. */
  private readonly live = new Map<string, Map<number, number>>();
  private readonly shown = new LatestMap<string, Shown>(REMEMBERED, lettersIn);

  constructor(private readonly io: HubServer) {}

  isLive = (token: string) => this.live.has(token);
  isPlaying = (token: string, account: number) => this.live.get(token)?.has(account) === true;

  join(token: string, account: number): void {
    const players = this.live.get(token);
    if (players) {
      players.set(account, performance.now());
      return;
    }
    this.live.set(token, new Map([[account, performance.now()]]));
    this.io.to(teamRoom(token)).emit('broadcast:status', { active: true });
  }

  /** The team is off the air when nobody is left. */
  leave(token: string, account: number): void {
    const players = this.live.get(token);
    if (!players?.delete(account)) return;
    const isHeard = (heardAt: number) => heardAt > performance.now() - SILENT_MS;
    if ([...players.values()].some(isHeard)) return;
    this.live.delete(token);
    this.shown.delete(token);
    const pages = this.io.to(teamRoom(token));
    pages.emit('broadcast:status', { active: false });
    // Pages without a token don't heed that: on a desktop they show its studio. Here a member sees nothing but the team.
    if (!isDesktopRuntime()) pages.emit('clear:all', {});
  }

  publishStageTimer(token: string | undefined, payload: Heard<'stage-timer:update'>): boolean {
    if (!token || !isRecord(payload) || !this.live.has(token)) return false;
    const state = stageTimerState(payload, { teamToken: token });
    this.shown.set(token, { ...this.shown.get(token), stageTimer: state });
    this.io.to(teamRoom(token)).emit('stage-timer:update', state);
    return true;
  }

  publishPrompter(token: string | undefined, payload: Heard<'prompter:update'>): void {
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
