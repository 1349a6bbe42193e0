/*
 * Takes in a page's connection, finds out whose it is, puts it into its rooms and passes its
 * events on to the objects that relay graphics, keep shows, steer music or choose a controller for
 * remote orders. Other parts of the server call in from the other side, to reach an account's
 * pages, clear outputs or end sessions. Rooms tie both directions together: events are addressed
 * to an account's, a team's or the guests' room, and shows are kept under the same names. The
 * operator's room exists on a desktop alone; whatever concerns it also reaches the engine of that
 * computer.
 */
import type { EventEmitter } from 'node:events';
import type { Express } from 'express';
import type { HubEvents, RemoteOrders } from '../../shared/hubEvents.ts';
import type { OutputStates, Trouble } from '../../shared/show.ts';
import type { AppContainer } from '../appContainer.ts';
import { isDesktopRuntime } from '../config/index.ts';
import { resolveDesktopSessionUser } from '../middleware/localOperator.ts';
import { outputOwnerOf } from '../middleware/outputOwner.ts';
import type { TeamWithRole } from '../repositories/TeamRepository.ts';
import { GraphicsRelay } from '../services/relay/GraphicsRelay.ts';
import { messageOf } from '../utils/errors.ts';
import { asText, isTooDeep, limited, recordOf } from '../utils/looseValues.ts';
import { ControllerRelays } from './ControllerRelays.ts';
import { letGoDeafPages } from './deafPages.ts';
import { displayNow } from './displayStates.ts';
import { accountOf, type Heard, type HubListeners, type HubServer, type HubSocket, pagesIn } from './hubState.ts';
import { identify } from './identify.ts';
import { LocalDisplays } from './LocalDisplays.ts';
import { MusicNeighbours } from './MusicNeighbours.ts';
import { MusicRelay } from './MusicRelay.ts';
import { RowNews } from './RowNews.ts';
import { readAs, readInTurn } from './readInTurn.ts';
import { BARE_OUTPUTS, deskRoom, GUEST, loggedRoom, NOBODY, teamRoom, userRoom } from './rooms.ts';
import { Bounds } from './shows/Bounds.ts';
import { DesktopWork } from './shows/DesktopWork.ts';
import { OutputPages } from './shows/OutputPages.ts';
import { RemoteControl } from './shows/RemoteControl.ts';
import { clipStart, shownGraphics } from './shows/readings.ts';
import { Shows } from './shows/Shows.ts';
import { TeamBroadcasts } from './TeamBroadcasts.ts';
import { tellInTurn } from './tellInTurn.ts';

/**
 * Ties an event's name to the payload its handler takes. The listener below registers on a plain
 * EventEmitter, which would accept a handler of the wrong event without a word.
 */
type Listening = <Event extends keyof HubListeners>(event: Event, handle: HubListeners[Event]) => void;

/** What an account's settings tell its outputs. All else is for its own eyes. */
const LOOK = new Set<keyof HubEvents>([
  'colors:change',
  'font:change',
  'news-suite-package:change',
  'render-background:change',
]);

/** The real-time hub: every page that shows or drives graphics is connected to it. */
export class SocketHandler {
  private readonly relays: ControllerRelays;
  private readonly teams: TeamBroadcasts;
  private readonly displays: LocalDisplays;
  readonly relay: GraphicsRelay;
  readonly shows: Shows;
  readonly desktopWork: DesktopWork;
  private readonly outputPages: OutputPages;
  readonly remote: RemoteControl;
  readonly rowNews: RowNews;
  readonly music: MusicRelay;
  private readonly musicNeighbours: MusicNeighbours;
  /**
   * As the engine last reported them. Until its first report both lists are empty, which reads the
   * same as outputs in good order.
   */
  private outputs: OutputStates = { silent: [], muted: [] };

  constructor(
    private readonly io: HubServer,
    private readonly container: AppContainer,
    app: Express,
  ) {
    this.relay = new GraphicsRelay(app, io, container.resolve('teamService'));
    // DesktopWork and OutputPages get this object handed over, so it has to be made before them.
    // The callback reads `this.relay` when a command is sent. Off a desktop `operatorRoom()` is
    // undefined and equals no room, so video commands are raised on a desktop alone, and there for
    // nobody's show but the operator's.
    this.shows = new Shows(
      io,
      (room, command, renderTarget) => {
        this.relay.sendTo([room], command, renderTarget);
        if (command.ndiVideo && room === this.operatorRoom())
          this.relay.raiseVideoCommand({ ...command, renderTarget });
      },
      isDesktopRuntime() ? null : new Bounds(),
    );
    // The Express app serves as event bus here. A web page of another account's show raises
    // nothing, because its room isn't the operator's.
    this.shows.onWebPage = (room, ...pages) => room === this.operatorRoom() && app.emit('torva:web-page', ...pages);
    // The room is handed over as a function, since somebody else may sign in while the server
    // runs. With nobody signed in, rows are looked up for account 0.
    this.desktopWork = new DesktopWork(
      this.shows,
      () => this.operatorRoom(),
      (row) => container.resolve('playlistService').getItemById(this.operator()?.id ?? 0, row)?.action,
    );
    this.outputPages = new OutputPages(io, this.shows);
    this.remote = new RemoteControl(io);
    const rundowns = container.resolve('playlistService');
    // The rundown is read when the news goes out, not when a row was changed: five changes within
    // the pause make one update that holds all five. It goes to the desk room, which controllers
    // enter with `show:join`.
    this.rowNews = new RowNews((account) =>
      io.to(deskRoom(userRoom(account))).emit('playlist:update', rundowns.getUserPlaylist(account)),
    );
    container.resolve('openRundownService').onOpened = (account) => this.shows.openRundown(userRoom(account));
    container.resolve('userRepository').onSessionsEnded = (account) => this.endSessions(account);
    this.relays = new ControllerRelays(io);
    this.teams = new TeamBroadcasts(io);
    this.displays = new LocalDisplays(io);
    this.music = new MusicRelay(io);
    this.musicNeighbours = new MusicNeighbours(this.music);
  }

  setupHandlers(): void {
    // Both come before the listener for pages, as letGoDeafPages watches just those connections
    // that open after it was called.
    readInTurn(this.io);
    letGoDeafPages(this.io);
    this.io.on('connection', (socket) => {
      // Closed like this, a page tries again.
      if (!survives('connection', () => this.handleConnection(socket))) socket.conn.close();
    });
  }

  handleConnection(socket: HubSocket): void {
    const { rooms, ...state } = identify(socket.handshake, this.container);
    // Has to stand before what follows: `accountOf`, the relays and the listeners read
    // `socket.data`. The rooms are left out of it, because the socket keeps them itself.
    socket.data = state;
    socket.join(rooms);
    this.music.welcome(socket);
    // The key is the account, so two pages of account 7 share the key "7"; a page without account
    // goes by its room. Guests and nobodies are left out: strangers to each other would share one
    // key.
    if (![GUEST, NOBODY].includes(state.roomName)) readAs(socket.conn, String(accountOf(socket) ?? state.roomName));
    tellInTurn(socket, state.roomName);
    console.log(`[Socket] ${socket.id} joined ${rooms.map(loggedRoom).join(', ')}`);
    this.listen(socket);
    if (state.broadcastToken) this.teams.replay(socket, state.broadcastToken);
    if (state.isLocalDisplay) this.displays.replay(socket);
    // What it shows nobody could take out any more.
    if (state.roomName === NOBODY) socket.emit('clear:all', {});
  }

  private listen(socket: HubSocket): void {
    const page: EventEmitter = socket;
    // A payload nested too deeply is dropped without an answer. An event sent without payload has
    // its answer function in first place, which is why `show:join` and `display:clock` take it
    // from there.
    const on: Listening = (event, handle) =>
      page.on(event, (payload, answer) => survives(event, () => !isTooDeep(payload) && handle(payload, answer)));
    if (!socket.data.isTeamBroadcast) this.listenToOperator(socket, on);
    on('template:size', (payload) => this.relays.handleTemplateSize(socket, payload));
    on('item:auto-stop', (payload) => this.handleRenderAutoStop(socket, payload));
    on('broadcast:status', (payload) => this.handleBroadcastStatus(socket, payload));
    on('stage-timer:update', (payload) => this.handleStageTimerUpdate(socket, payload));
    on('stage-timer:local-update', (payload) => this.displays.updateStageTimer(socket, payload));
    on('stage-timer:layout-update', (payload) => this.displays.updateLayout(socket, payload));
    on('prompter:update', (payload) => this.handlePrompterUpdate(socket, payload));
    on('prompter:local-update', (payload) => this.displays.updatePrompter(socket, payload));
    on('display:clock', (answer) => typeof answer === 'function' && answer(displayNow()));
    this.listenForShow(socket, on);
    this.listenForRemote(socket, on);
    this.listenForMusic(socket, on);
    // Registered on the socket itself, as its argument is the library's reason for the end and no
    // payload of a page.
    socket.on('disconnect', () => survives('disconnect', () => this.handleDisconnect(socket)));
  }

  /** Whoever has a team's address sees its programme, and doesn't steer it: former members keep the address. */
  private listenToOperator(socket: HubSocket, on: Listening): void {
    on('colors:change', (payload) => this.relays.handleColorsChange(socket, payload));
    on('clear:all', () => this.handleClearAll(socket));
    on('render:reload', (payload) => this.relays.handleRenderReload(socket, payload));
  }

  /** What controllers and render pages of this system tell each other by way of the server's knowledge. */
  private listenForShow(socket: HubSocket, on: Listening): void {
    on('show:join', (answer) => this.joinShow(socket, answer));
    on('air:shown', (told) => this.outputPages.shown(socket, shownGraphics(told, performance.now())));
    // A report that yields no start is dropped, and the output's page keeps what was known of it.
    on('air:began', (told) => {
      const start = clipStart(told);
      if (start) this.outputPages.began(socket, start);
    });
    on('air:unseen', (itemId) => this.outputPages.unseen(socket, asText(itemId)));
  }

  private joinShow(controller: HubSocket, answer: unknown): void {
    const account = accountOf(controller);
    // Whoever fails this gets no answer at all, not an empty one: guests, render pages, and
    // callers that sent no function.
    if (account === undefined || controller.data.isRenderClient || typeof answer !== 'function') return;
    const room = userRoom(account);
    // Before the answer is put together, so that an operator who joins is told of his computer as
    // it is now.
    this.noteComputer();
    controller.join(deskRoom(room));
    answer(this.shows.tellOf(room));
  }

  private listenForRemote(socket: HubSocket, on: Listening): void {
    const answering = (event: 'remote:awaits' | 'remote:obeys', tell: (asked: unknown) => boolean) =>
      on(event, (asked, answer) => typeof answer === 'function' && answer(tell(asked)));
    on('remote:used', (idleMs) => this.remote.used(socket, idleMs));
    answering('remote:awaits', (call) => this.remote.isAwaited(asText(call)));
    // Compares the sockets themselves: of several controllers in one room, just the one that an
    // order would go to hears true.
    answering('remote:obeys', () => this.remote.obeying(socket.data.roomName) === socket);
  }

  /** The engine of this desktop obeys nobody but who is signed in on it. */
  operatorRoom(): string | undefined {
    // Undefined off a desktop and while nobody is signed in. Callers compare it with a room or
    // return early, so nothing is done for an operator who isn't there.
    const operator = this.operator();
    return operator ? userRoom(operator.id) : undefined;
  }

  private operator() {
    // Looked up anew with each call and not kept, so that a change of who is signed in counts from
    // the next command on.
    return isDesktopRuntime() ? resolveDesktopSessionUser(this.container.resolve('userRepository')) : null;
  }

  private handleRenderAutoStop(socket: HubSocket, payload: Heard<'item:auto-stop'>): void {
    this.relays.handleRenderAutoStop(socket, payload);
    const { isRenderClient, output } = socket.data;
    const { itemId, ago } = recordOf(payload);
    // The relay above hears of the stop from whichever page sent it. As the end of a graphic on an
    // output it counts just from render pages and pages with an output.
    if (isRenderClient || output)
      this.outputPages.ended(socket, asText(itemId), limited(ago, 0, Number.MAX_SAFE_INTEGER, 0));
  }

  private listenForMusic(socket: HubSocket, on: Listening): void {
    const neighbours = this.musicNeighbours;
    on('music:device-register', (payload, answer) => neighbours.register(socket, payload, answer));
    // Answers the whole music room, not the asker alone: its other pages get the list again too.
    on('music:device-list', () => this.music.publishMusicDevices(socket.data.musicRoom));
    on('music:device-command', (payload) => this.music.routeMusicCommand(socket, payload));
    on('music:device-state', (payload) => this.music.publishMusicDeviceState(socket, payload));
    on('music:network-status', () => neighbours.tellStatus(socket));
    on('music:network-add', (payload, answer) => neighbours.add(socket, payload, answer));
    on('music:network-connect', (payload, answer) => neighbours.connect(socket, payload, answer));
  }

  /** Pages that a session opened come back as whoever they are by then; render pages stay while their token counts. */
  private endSessions(account: number): void {
    const room = userRoom(account);
    const isGone = !this.container.resolve('userRepository').findById(account);
    // Nobody could take out any more what is on air there.
    if (isGone && !isDesktopRuntime()) this.clearRooms([room]);
    // Reads the token from the handshake again instead of trusting what was found at connection:
    // one that was withdrawn since, or belongs to another account, no longer keeps its page open.
    const isStillHis = ({ data, handshake }: HubSocket) =>
      data.isRenderClient && outputOwnerOf(asText(handshake.auth.renderToken), this.container).account?.id === account;
    // Comes after the clearing, which pages that are already closed wouldn't hear. `pagesIn` hands
    // out a copy, so closing pages doesn't disturb the loop.
    for (const page of pagesIn(this.io, room)) if (!isStillHis(page)) page.conn.close();
  }

  /** Rooms are those of the moment when a page connected: whoever leaves a team would hear it until he closes his. */
  cutOffFromTeam(account: number, broadcastToken: string): void {
    const room = teamRoom(broadcastToken);
    // On a desktop they show its studio. Here nothing but the team is seen in his previews.
    if (!isDesktopRuntime())
      for (const page of pagesIn(this.io, userRoom(account)))
        if (page.rooms.has(room) && !page.data.output) page.emit('clear:all', {});
    // Comes after the loop, which finds the pages by their being in this room, and before the
    // broadcast ends, so that the `clear:all` to the team's room doesn't reach them a second time.
    this.io.in(userRoom(account)).socketsLeave(room);
    this.setBroadcastTokenActive(broadcastToken, false, account);
  }

  handleDisconnect(socket: HubSocket): void {
    this.music.handleDisconnect(socket);
    this.remote.handleDisconnect(socket);
    // Named by the stored room, because the socket has already left its rooms when this event
    // comes.
    console.log(`[Socket] ${socket.id} left ${loggedRoom(socket.data.roomName)}`);
  }

  /** Sends one event to an account's pages. A long rundown costs milliseconds to write out, also for nobody. */
  emitToUser<Event extends keyof HubEvents>(
    event: Event,
    payload: Parameters<HubEvents[Event]>[0],
    account: number,
    except?: HubSocket,
  ): void {
    const room = userRoom(account);
    if (event === 'playlist:update') logRundownUpdate(room, payload);
    else console.log(`[Socket] ${event} to ${room}`);
    // The adapter drops a room with its last page, so a room that exists has somebody in it.
    if (!this.io.of('/').adapter.rooms.has(room)) return;
    // `font:change` leaves out the excepted page alone; `playlist:update` also skips the bare
    // outputs, which have no use for a rundown.
    const others = [...(except ? [except.id] : []), ...(LOOK.has(event) ? [] : [BARE_OUTPUTS])];
    const pages: Pick<EventEmitter, 'emit'> = this.io.to(room).except(others);
    pages.emit(event, payload);
  }

  /** Tells an account's pages what a caller from outside asks for. One controller carries it out, and answers for it. */
  async command<Event extends keyof RemoteOrders>(
    event: Event,
    payload: Parameters<RemoteOrders[Event]>[0],
    account: number,
  ): Promise<void> {
    // A changed row that still waits for its pause is told first. Otherwise the controller could
    // carry out the order with the row's old content.
    this.rowNews.now(account);
    const controller = this.remote.obeying(userRoom(account));
    // The chosen controller is left out here because `order` tells it separately and waits for it;
    // hearing both, it would act twice. Without a controller all pages of the account get the
    // event.
    this.emitToUser(event, payload, account, controller);
    await this.remote.order(controller, event, payload);
  }

  /** An account broadcasts to a team, or no longer: what it has on air there leaves, also its own pages here. */
  setBroadcastTokenActive(broadcastToken: string, active: boolean, account: number): void {
    if (active) {
      // Called again and again while a broadcast lasts: each call renews the time at which the
      // account was last heard.
      this.teams.join(broadcastToken, account);
      return;
    }
    const room = teamRoom(broadcastToken);
    // Has to be asked before `leave`, which removes the account.
    const wasPlaying = this.teams.isPlaying(broadcastToken, account);
    this.teams.leave(broadcastToken, account);
    // Accounts 3 and 5 broadcast and 5 stops. If 3 was heard 10 seconds ago, the team stays live
    // and just what 5 put there is taken out. If 3 has been silent for 40 seconds, the team goes
    // off the air and its whole show is forgotten.
    if (wasPlaying && !this.teams.isLive(broadcastToken)) this.shows.forget(room);
    else this.shows.takeOutOf(room, account);
    if (wasPlaying && !isDesktopRuntime()) this.clearRooms([userRoom(account)]);
  }

  publishStageTimerForToken(broadcastToken: string, payload: Heard<'stage-timer:update'>): boolean {
    // False if the team isn't live or the payload is no record; nothing is sent then.
    return this.teams.publishStageTimer(broadcastToken, payload);
  }

  private handleClearAll(socket: HubSocket): void {
    console.log(`[Socket] clear:all received from user ${socket.data.userId}`);
    this.clearOutputs(accountOf(socket), { room: socket.data.roomName });
  }

  /** One emission to every room of a programme: a page that got a second one late would lose what came after the first. */
  clearOutputs(
    account: number | undefined,
    { room = account ? userRoom(account) : GUEST, by }: { room?: string; by?: string | undefined } = {},
  ): void {
    // On a desktop its guests are the studio's own pages.
    const rooms = new Set(isDesktopRuntime() ? [GUEST, room] : [room]);
    // On a desktop, account 7 with an active team clears three rooms: the guests', its own and the
    // team's. The set drops doubles, as `room` is often the account's own. Without an account, the
    // given room and a desktop's guests remain.
    if (account) {
      const team = this.activeTeamOf(account, 'clear:all')?.broadcast_token;
      rooms.add(userRoom(account));
      if (team) rooms.add(teamRoom(team));
    }
    this.clearRooms([...rooms], by);
  }

  /** What the operator of this computer has to know of it, beside what the database says. */
  trouble: Trouble | null = null;

  /** The engine tells how this computer's outputs do. */
  noteOutputs(outputs: OutputStates): void {
    this.outputs = outputs;
    this.noteComputer();
  }

  private noteComputer(): void {
    const room = this.operatorRoom();
    if (!room) return;
    // Trouble with the database goes before any other. Both are read at this moment: a new
    // `trouble` goes out with the next report of the outputs or the next controller that joins.
    const trouble = this.container.resolve('database').trouble ?? this.trouble;
    this.shows.noteComputer(room, { ...this.outputs, trouble });
  }

  endOperatorsShow(): void {
    const room = this.operatorRoom();
    if (!room) return;
    // Clearing also stops the engine's video, as this is the operator's room. What the show says
    // of the desktop is emptied afterwards.
    this.clearRooms([room]);
    this.shows.change(room, () => ({ desktop: null }), { isWhole: true });
  }

  private clearRooms(rooms: string[], by?: string): void {
    console.log(`[Socket] clear:all to ${rooms.map(loggedRoom).join(', ')}`);
    // A page that is in several of these rooms still hears this once. Calling `emit` per room
    // would break that.
    this.io.to(rooms).emit('clear:all', {});
    for (const programme of rooms) if (programme !== GUEST) this.shows.clear(programme, by);
    const operator = this.operatorRoom();
    // The engine gets its video by this way and not as a page in a room, so it has to be stopped
    // here as well.
    if (operator && rooms.includes(operator)) this.relay.raiseVideoCommand({ ndiVideo: { action: 'stop' } });
  }

  private handleBroadcastStatus(socket: HubSocket, payload: Heard<'broadcast:status'>): void {
    const account = accountOf(socket);
    const token = this.activeTeamOf(account, 'broadcast:status')?.broadcast_token;
    if (!token || account === undefined) return;
    const asked = recordOf(payload);
    const meansThisTeam = !asked.token || asked.token === token;
    // The active team counts, not the one that the page names. With "a" active, `{ active: true }`
    // starts the broadcast, while `{ active: true, token: "b" }` ends the one to "a", as does any
    // `active` other than true.
    this.setBroadcastTokenActive(token, asked.active === true && meansThisTeam, account);
  }

  private handleStageTimerUpdate(socket: HubSocket, payload: Heard<'stage-timer:update'>): void {
    const team = payload ? this.activeTeamOf(accountOf(socket), 'stage-timer:update') : undefined;
    this.teams.publishStageTimer(team?.broadcast_token ?? undefined, payload);
  }

  private handlePrompterUpdate(socket: HubSocket, payload: Heard<'prompter:update'>): void {
    // A page that came with a team's token needs no account here. For others the active team is
    // looked up, and without one nothing is published.
    const token =
      socket.data.broadcastToken ?? this.activeTeamOf(accountOf(socket), 'prompter:update')?.broadcast_token;
    this.teams.publishPrompter(token ?? undefined, payload);
  }

  private activeTeamOf(account: number | undefined, event: string): TeamWithRole | undefined {
    if (account === undefined) return undefined;
    // A failed lookup counts as having no team, so that `clear:all` still clears the account's own
    // rooms.
    try {
      return this.container.resolve('teamService').getActiveTeam(account) ?? undefined;
    } catch (error) {
      console.warn(`[Socket] ${event} failed: ${messageOf(error)}`);
      return undefined;
    }
  }
}

/** Many roads change a rundown, so the line tells which one did. */
function logRundownUpdate(room: string, rows: unknown): void {
  const count = Array.isArray(rows) ? rows.length : '?';
  // Entry 0 is the error's title, 1 this function and 2 `emitToUser`; 3 to 5 are the callers worth
  // reading. Another function in between would shift them.
  const callers = new Error().stack?.split(/\n\s*/).slice(3, 6) ?? [];
  console.log(`[playlist:update] ${count} items to ${room}, ${callers.join(', ')}`);
}

/** Nobody catches what an event's handler throws: it would end the server, and the show with it. */
function survives(event: string, handle: () => unknown): boolean {
  try {
    // Covers what is thrown before `handle` returns. A promise that it returns isn't waited for.
    handle();
    return true;
  } catch (error) {
    console.error(`[Socket] ${event} failed:`, error);
    return false;
  }
}
