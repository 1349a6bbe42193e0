import type { Air } from '../../../shared/air.ts';
import type { Titles } from '../../../shared/rundown.ts';
import type { OutputStates } from '../../../shared/show.ts';
import { type Notice, say } from '../../shared/notices.ts';
import { createStore } from '../../shared/store.ts';
import { NO_AIM } from '../model/aim.ts';
import type { Row } from '../model/rundown.ts';
import type { Scene } from '../model/scene.ts';

/** Something that was done to the rundown. */
export interface Step {
  /** When somebody began it. */
  at: number;
  /** What stands at the foot until the next step. Quiet ones are seen where they happened. */
  text?: string;
  /** Too much hangs on it by now. */
  isPast?(): boolean;
  /** Gives what there is to say of it; nothing when it didn't work, and can be tried again. */
  takeBack(): Promise<string | undefined>;
}

export type Sheet = 'files' | 'keys' | 'setup' | 'fill' | 'file' | null;

export interface Desk extends Scene, OutputStates {
  /** It has been found out what is on air. */
  isAware: boolean;
  /** What any controller put on air last: a window that is opened anew begins there. */
  latest: string | null;
  /** The event channel stands. */
  connected: boolean;
  /** Names of the buckets, as they follow each other in the template browser. */
  bucketOrder: readonly string[];
  /** Further rows of a selection, by key; for grouping, moving and deleting, never for the air. */
  marked: readonly string[];
  /** How often rows were moved by key here: they stay in sight. */
  moves: number;
  /** Rows that were added here, and that the server hasn't named yet. */
  drafts: readonly Row[];
  /** What this window has sent, and the server hasn't told of yet. */
  sent: readonly Sent[];
  /** What can be taken back, the last one at the end. */
  steps: readonly Step[];
  /** The saved rundown that this one is. */
  file: string | null;
  /** What the operator called the saved rundowns. */
  titles: Titles;
  /** Which of all rundowns that were opened; null until the server has said it. */
  turn: number | null;
  savedAt: number | null;
  /** What became of the work of this window: the last one stands below the notice until somebody has answered it. */
  losses: ReadonlyMap<string, Notice>;
  sheet: Sheet;
  /** The page of "Set up" that is open, or was last. */
  setupPage: string;
  team: Team;
}

/** A command that is under way. */
export interface Sent {
  id: string;
  /** The air as it will be then. */
  after(air: Air): Air;
}

/** Where everything on air is also sent while it is on. */
export interface Team {
  on: boolean;
  name: string;
  token: string;
  renderUrl: string;
}

export const desk = createStore<Desk>({
  silent: [],
  muted: [],
  isAware: false,
  connected: false,
  contact: true,
  pictures: {},
  music: {},
  rows: [],
  templates: new Map(),
  faults: new Map(),
  air: new Map(),
  runs: {},
  selected: null,
  picked: false,
  current: null,
  started: null,
  latest: null,
  marked: [],
  moves: 0,
  bucketOrder: [],
  drafts: [],
  fresh: null,
  played: {},
  ended: {},
  desktop: null,
  switchers: null,
  aim: NO_AIM,
  sent: [],
  look: { colors: null, standardLogoWhiteUrl: null, standardLogoRgbUrl: null, lift: 0 },
  steps: [],
  file: null,
  titles: {},
  turn: null,
  savedAt: null,
  losses: new Map(),
  sheet: null,
  setupPage: 'Colours',
  team: { on: false, name: '', token: '', renderUrl: '' },
});

/** Each loss goes by what was lost: what was said of that before is outdated. */
export function lose(what: string, loss: Notice): void {
  forgetLoss(what);
  say(null);
  desk.set({ losses: new Map([...desk.get().losses, [what, loss]]) });
}

export function forgetLoss(what: string): void {
  const { losses } = desk.get();
  if (losses.has(what)) desk.set({ losses: new Map([...losses].filter(([each]) => each !== what)) });
}

/** Where sources are added. */
export const openConnections = () => desk.set({ sheet: 'setup', setupPage: 'Connections' });
