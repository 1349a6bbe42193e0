import type { GraphicColours } from './graphicColours.ts';
import type { GraphicFont } from './graphicPage.ts';
import type { CatalogChangedEvent } from './mediaCatalog.ts';
import type { LibraryChangedEvent } from './mediaLibrary.ts';
import type { MusicEvents, MusicRequests } from './musicDevices.ts';
import type { AirQuestion, AirReport, AirTrouble, ClipStart, GraphicCommand, PictureReport } from './protocol.ts';
import type { OpenRundown, PlaylistItem, TypedOver } from './rundown.ts';
import type { Show } from './show.ts';
import type { StageState, StageTimerLayout, Steering, Told } from './stage.ts';

/** What the hub tells pages. */
export interface HubEvents extends RemoteOrders, MusicEvents {
  /** For all render pages, or those of one output. */
  update: (command: GraphicCommand) => void;
  'update:render1': (command: GraphicCommand) => void;
  'update:render2': (command: GraphicCommand) => void;
  'clear:all': (nothing: object) => void;
  'render:reload': (nothing: object) => void;
  'colors:change': (look: StationColours) => void;
  'font:change': (font: GraphicFont | null) => void;
  /** Of one rundown; null is the one on the desk. */
  'news-suite-package:change': (change: { colours: GraphicColours; playlistId: number | null }) => void;
  'render-background:change': (background: { mode: RenderBackground; scope: 'individual' | 'team' }) => void;
  /** A render page is to tell what it shows. */
  'air:ask': () => void;
  'template:size': (news: PictureNews) => void;
  /** A graphic has left by itself. */
  'item:auto-stop': (graphic: { itemId: string; reason: string }) => void;

  /** How the show stands, for controllers that joined it. */
  show: (show: Show) => void;
  'playlist:open': (open: OpenRundown) => void;
  'playlist:update': (rows: PlaylistItem[]) => void;
  'playlist:typed-over': (row: TypedOver) => void;
  'playlist-scheduler:update': (change: { type: string; serverTime: string }) => void;
  'templates:updated': (update: TemplateCatalogUpdate) => void;
  libraryChanged: (change: LibraryChangedEvent | CatalogChangedEvent) => void;

  /** Whether somebody broadcasts to the team. */
  'broadcast:status': (team: { active: boolean }) => void;
  'stage-timer:update': (state: Partial<StageState> & Told) => void;
  'stage-timer:layout': (layout: StageTimerLayout) => void;
  'prompter:update': (steering: Steering & Told) => void;

  'message:new': (message: ChatMessage) => void;
  'message:team': (message: TeamChatMessage) => void;
  'message:delete': (message: { timestamp: string; friendId: number }) => void;
  'message:clear': (history: { friendId: number }) => void;
  'message:team:cleared': (history: { teamId: number }) => void;
  'team:invitation': (invitation: InvitationNotice) => void;
}

/** What pages tell the hub. */
export interface HubMessages extends MusicRequests {
  'colors:change': (look: StationColours) => void;
  'clear:all': () => void;
  'render:reload': () => void;
  /** Goes on to all pages of the account. */
  'template:size': (news: PictureNews) => void;
  /** A clip also tells how many milliseconds ago it began: it may have been played again since. */
  'item:auto-stop': (graphic: { itemId: string; ago?: number | undefined }) => void;

  /** From now on the page hears `show`; it gets the whole of it at once. */
  'show:join': (answer: (show: Show) => void) => void;
  'air:shown': (report: AirReport) => void;
  'air:began': (clip: ClipStart) => void;
  /** Nobody has seen this clip: it couldn't be shown. */
  'air:unseen': (itemId: string) => void;

  /** So many milliseconds ago; null when nobody has used this controller yet. */
  'remote:used': (idleMs: number | null) => void;
  /** Whether somebody still waits for what he asked for. */
  'remote:awaits': (call: string | undefined, answer: (isAwaited: boolean) => void) => void;
  /** Whether this is the controller that obeys. */
  'remote:obeys': (nothing: undefined, answer: (obeys: boolean) => void) => void;

  'broadcast:status': (team: { active: boolean; token: string }) => void;
  'stage-timer:update': (state: StageState) => void;
  'stage-timer:local-update': (state: StageState) => void;
  'stage-timer:layout-update': (layout: StageTimerLayout) => void;
  'prompter:update': (steering: Steering) => void;
  'prompter:local-update': (steering: Steering) => void;
  /** What `generatedAt` counts by. */
  'display:clock': (answer: (now: number) => void) => void;
}

/** What callers from outside ask for. Only the controller that is to obey gets the call, and answers why it couldn't. */
export interface RemoteOrders {
  'control:play': Order<object>;
  'control:toggle': Order<object>;
  'control:stop': Order<object>;
  'control:next': Order<object>;
  'control:previous': Order<object>;
  'control:move-up': Order<object>;
  'control:move-down': Order<object>;
  'torvaconnect:load-playlist': Order<{ playlistId: number; items: PlaylistItem[] }>;
  'torvaconnect:play-item': Order<{ itemId: number }>;
}
type Order<Asked> = (asked: Asked, call?: string, answer?: (why?: string) => void) => void;

/** What render pages, controllers and the mixer ask and tell each other about the picture. */
export type PictureNews = AirQuestion | AirReport | AirTrouble | PictureReport;

export interface StationColours {
  colors?: GraphicColours | null;
  enabled?: boolean;
}

/** What stands behind the graphics on the render outputs. */
export interface RenderBackground {
  mode: 'transparent' | 'chroma-green' | 'video-input';
  deviceId: string;
  deviceLabel: string;
  renderTarget: '1' | '2' | 'both';
}

export interface TemplateCatalogUpdate {
  action: 'upload' | 'metadata' | 'delete' | 'create' | 'update';
  templateName: string | null;
  teamId: number | null;
  updatedAt: string;
}

interface Message {
  sender_id: number;
  sender_email: string;
  text: string;
  /** ISO time; also names the message when it is deleted. */
  timestamp: string;
  type: string;
  metadata: unknown;
}

export interface ChatMessage extends Message {
  receiver_id: number;
}

export interface TeamChatMessage extends Message {
  team_id: number;
  sender_name: string;
}

export interface InvitationNotice {
  type: 'team_invitation';
  invitation_id: number;
  team_name: string;
  team_id: number;
  invited_by: string;
  token: string;
  role: string;
  message: string;
}
