import { io } from 'socket.io-client';
import type { Told } from '../../shared/stage.ts';
import { ServerClock } from './ServerClock.ts';
import type { HubSocket } from './socket.ts';
import { steady } from './steady.ts';
import { timeAt } from './time.ts';

export interface Display {
  socket: HubSocket;
  clock: ServerClock;
  /** Follows a team; without a token a display is this studio's own. */
  isTeam: boolean;
  /** Painted into an output of the desktop. */
  ndi: boolean;
  /** Runs for every state that is meant for this display, as `read` understands it. */
  follow<State extends Told>(
    event: 'stage-timer:update' | 'prompter:update',
    read: (told: unknown) => State | null,
    run: (state: State) => void,
  ): void;
}

/**
 * Connects a stage timer or prompter as its own address says. `catchUp` runs when the clock is known better: what moves
 * by itself has to move to where it should be.
 */
export function openDisplay(catchUp: () => void): Display {
  const token = /\/(?:stage-?timer|prompter)\/([^/]+)/i.exec(location.pathname)?.[1];
  const socket: HubSocket = io({
    auth: token ? { renderToken: decodeURIComponent(token) } : { localDisplay: true },
    transports: ['websocket', 'polling'],
    reconnectionDelay: 250,
    reconnectionDelayMax: 2000,
  });
  const clock = ServerClock.forDisplays(socket);
  socket.on('connect', () => clock.look().then(catchUp));
  return {
    socket,
    clock,
    isTeam: token !== undefined,
    ndi: new URLSearchParams(location.search).get('ndi') === '1',
    follow: (event, read, run) =>
      socket.on(event, (told: unknown) => {
        const state = read(told);
        // A display on the operator's computer is in the rooms of the operator's team as well.
        if (!state || (state.transport !== 'local') !== (token !== undefined)) return;
        clock.hear(state.generatedAt);
        run(state);
      }),
  };
}

/** A short break is nobody's business. */
const BREAK_MS = 4000;
/** A controller that broadcasts to a team is heard every few seconds. */
const SILENCE_MS = 30_000;

/** Says in one quiet line that nobody drives this display any more. It goes on with what it has. */
export function watchContact({ socket, isTeam }: Display, line: HTMLElement): void {
  let heardAt = steady();
  let isLive: boolean | undefined;
  socket.on('broadcast:status', ({ active }) => {
    isLive = active;
  });
  socket.onAny(() => {
    heardAt = steady();
  });
  const trouble = () => {
    const silence = steady() - heardAt;
    const lost = `No contact with the controller since ${timeAt(heardAt)}`;
    if (!socket.connected) return silence > BREAK_MS ? lost : '';
    if (!isTeam) return '';
    if (isLive === false) return 'The team broadcast is off';
    if (isLive) return silence > SILENCE_MS ? lost : '';
    return silence > BREAK_MS ? 'This address belongs to no team. Copy it again from the controller.' : '';
  };
  setInterval(() => {
    if (socket.connected && !isTeam) heardAt = steady();
    const text = trouble();
    if (line.textContent !== text) line.textContent = text;
  }, 500);
}
