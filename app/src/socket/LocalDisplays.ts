/*
 * Holds the latest stage timer, timer layout and prompter in memory and passes each change on to
 * the room of local displays. Every update checks its sender, turns the payload into a state,
 * keeps it and then emits it, so a display that joins later gets the same through `replay`. Each
 * update replaces the one before it.
 */
import type { StageTimerLayout } from '../../shared/stage.ts';
import { isRecord } from '../utils/looseValues.ts';
import {
  type PrompterState,
  prompterState,
  type StageTimerState,
  stageTimerLayout,
  stageTimerState,
} from './displayStates.ts';
import { accountOf, type Heard, type HubServer, type HubSocket } from './hubState.ts';
import { LOCAL_DISPLAY_ROOM } from './rooms.ts';

/** The studio's own stage timers and prompters: what they show, kept for those that connect later. */
export class LocalDisplays {
  private stageTimer?: StageTimerState;
  private layout?: StageTimerLayout;
  private prompter?: PrompterState;

  constructor(private readonly io: HubServer) {}

  updateStageTimer(sender: HubSocket, payload: Heard<'stage-timer:local-update'>): void {
    // An account or a broadcast token is enough here, while the layout and the prompter are taken
    // from local displays only.
    const known = accountOf(sender) !== undefined || sender.data.broadcastToken !== undefined;
    if (!isRecord(payload) || !known) return;
    this.stageTimer = stageTimerState(payload, { transport: 'local' });
    this.displays.emit('stage-timer:update', this.stageTimer);
  }

  updateLayout(sender: HubSocket, payload: Heard<'stage-timer:layout-update'>): void {
    const layout = sender.data.isLocalDisplay ? stageTimerLayout(payload) : undefined;
    // A payload that yields no layout leaves the kept one standing.
    if (!layout) return;
    this.layout = layout;
    this.displays.emit('stage-timer:layout', layout);
  }

  updatePrompter(sender: HubSocket, payload: Heard<'prompter:local-update'>): void {
    if (!sender.data.isLocalDisplay || !isRecord(payload)) return;
    this.prompter = prompterState(payload, { transport: 'local' });
    this.displays.emit('prompter:update', this.prompter);
  }

  /**
   * Sends to the one socket, not the room, so displays that are already connected hear nothing
   * twice. What was never set is left out.
   */
  replay(socket: HubSocket): void {
    if (this.stageTimer) socket.emit('stage-timer:update', this.stageTimer);
    if (this.layout) socket.emit('stage-timer:layout', this.layout);
    if (this.prompter) socket.emit('prompter:update', this.prompter);
  }

  private get displays() {
    return this.io.to(LOCAL_DISPLAY_ROOM);
  }
}
