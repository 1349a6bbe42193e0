import type { GraphicColours } from '../../shared/graphicColours.ts';
import type { GraphicData } from '../../shared/graphicPage.ts';
import type { AirReport, GraphicCommand } from '../../shared/protocol.ts';
import { GraphicFrame } from './GraphicFrame.ts';
import { report } from './report.ts';
import { pagesOf } from './templatePages.ts';

/** What a command says beside the graphic's own data. */
const ENVELOPE = ['itemId', 'template', 'animation', 'templateDescriptor', 'instanceTransform', 'hold', 'ndiVideo'];

interface Entry {
  frame: GraphicFrame;
  /** What put it on air and when; nothing while it is only loaded or on its way out. */
  played?: { command: GraphicCommand; since: number };
  /** The rundown whose palette the graphic wears; null is the default one. */
  palette: unknown;
  /** Settles when everything asked of it so far is done. */
  settled: Promise<unknown>;
}

/** The graphics on this output, one a rundown row, the newest in front. */
export class Stage {
  private readonly entries = new Map<string, Entry>();
  /** Settings that every graphic wears, also those that come later. */
  private look: GraphicData = {};

  constructor(
    private readonly layer: HTMLElement,
    private readonly onFailed: (itemId: string) => void,
  ) {}

  /** Commands may arrive twice: the second changes nothing on the picture. */
  handle(command: GraphicCommand): void {
    const itemId = String(command.itemId);
    if (command.animation === 'animate-out') {
      this.takeOut(itemId);
      return;
    }
    const entry = this.entryFor(itemId, command);
    if ('newsSuitePlaylistId' in command) entry.palette = command.newsSuitePlaylistId;
    if (command.instanceTransform) entry.frame.moveTo(command.instanceTransform);
    this.follow(itemId, entry, entry.frame.update({ ...this.look, ...dataOf(command) }));
    if (command.animation !== 'animate-in') return;
    entry.played = { command, since: entry.played?.since ?? Date.now() };
    this.follow(itemId, entry, entry.frame.play());
  }

  /** What is on air, for controllers that come later. */
  onAir(): AirReport['graphics'] {
    return [...this.entries.values()].flatMap((entry) => entry.played ?? []);
  }

  clear(): void {
    for (const itemId of this.entries.keys()) this.takeOut(itemId);
  }

  wear(look: GraphicData): void {
    this.look = { ...this.look, ...look };
    for (const [itemId, entry] of this.entries) this.follow(itemId, entry, entry.frame.update(look));
  }

  wearPalette(playlistId: unknown, newsSuitePalette: GraphicColours): void {
    for (const [itemId, entry] of this.entries) {
      if (entry.palette === playlistId) this.follow(itemId, entry, entry.frame.update({ newsSuitePalette }));
    }
  }

  async whenStable(itemId: string): Promise<void> {
    await this.entries.get(itemId)?.settled;
    await document.fonts.ready;
  }

  private entryFor(itemId: string, command: GraphicCommand): Entry {
    const before = this.entries.get(itemId);
    if (before?.frame.template === command.template) return before;
    if (before) this.takeOut(itemId);
    const entry: Entry = {
      frame: new GraphicFrame(this.layer, command.template, pagesOf(command)),
      palette: undefined,
      settled: Promise.resolve(),
    };
    this.entries.set(itemId, entry);
    return entry;
  }

  private takeOut(itemId: string): void {
    const entry = this.entries.get(itemId);
    if (!entry) return;
    entry.played = undefined;
    const stopped = entry.frame.stop().then((gone) => {
      if (gone && this.entries.get(itemId) === entry) this.entries.delete(itemId);
    });
    this.follow(itemId, entry, stopped);
  }

  /** A graphic that fails leaves the picture and says so; the others go on. */
  private follow(itemId: string, entry: Entry, action: Promise<unknown>): void {
    const done = action.catch((error: Error) => {
      if (!entry.frame.isShown) return;
      entry.frame.remove();
      if (this.entries.get(itemId) === entry) this.entries.delete(itemId);
      this.onFailed(itemId);
      report({
        level: 'error',
        code: 'GRAPHIC_FAILED',
        title: 'A graphic could not be shown',
        message: `${entry.frame.template} failed: ${error.message}`,
        suggestion: 'Check the template, or install it again.',
        details: { itemId },
      });
    });
    entry.settled = Promise.all([entry.settled, done]);
  }
}

function dataOf(command: GraphicCommand): GraphicData {
  return Object.fromEntries(Object.entries(command).filter(([key]) => !ENVELOPE.includes(key)));
}
