import { dataOf } from '../../shared/commandData.ts';
import { withFormerValues } from '../../shared/formerValues.ts';
import type { GraphicColours } from '../../shared/graphicColours.ts';
import type { GraphicData } from '../../shared/graphicPage.ts';
import type { AirReport, GraphicCommand } from '../../shared/protocol.ts';
import { sleep } from '../shared/sleep.ts';
import { steady } from '../shared/steady.ts';
import { GraphicFrame } from './GraphicFrame.ts';
import { report } from './report.ts';
import { pagesOf } from './templatePages.ts';

const LONGEST_WAY_OUT_MS = 2000;
/** No command arrives later than that: what has been on air for longer was seen to come in. */
const LATEST_MS = 5000;

interface Entry {
  template: string;
  frame: GraphicFrame;
  /** The newest of everything that commands and settings said. */
  told: Record<string, unknown> & Pick<GraphicCommand, 'formerValues'>;
  /** What put it on air and when; nothing while it is only loaded. */
  played?: { command: GraphicCommand; since: number };
}

interface Options {
  layer: HTMLElement;
  /** How many milliseconds a graphic may take to get ready, and to leave; in a film as many as it needs. */
  patience: number | 'film';
  /** It went off the picture without being told. */
  onEnded(itemId: string): void;
  /** In words that follow the graphic's name. */
  onTrouble(itemId: string, trouble: string): void;
}

/** The graphics on this output, one a rundown row, the newest in front. */
export class Stage {
  private readonly entries = new Map<string, Entry>();
  /** Settles when what stood for a row before is off the picture. */
  private readonly leaving = new Map<string, Promise<unknown>>();
  /** Settings that every graphic wears, also those that come later. */
  private look: GraphicData = {};

  constructor(private readonly options: Options) {}

  /** Commands may arrive twice: the second changes nothing on the picture. */
  handle({ airedFor = 0, ...sent }: GraphicCommand): void {
    const itemId = String(sent.itemId);
    if (sent.animation === 'animate-out') {
      this.takeOut(itemId);
      return;
    }
    const entry = this.entryFor(itemId, sent);
    const { played } = entry;
    const command = played ? withFormerValues(sent, entry.told, steady() - played.since) : sent;
    if (command.instanceTransform) entry.frame.moveTo(command.instanceTransform);
    this.tell(itemId, entry, command);
    if (command.animation !== 'animate-in') return;
    const since = played?.since ?? steady() - airedFor;
    entry.played = { command, since };
    entry.frame.lieAt(since);
    if (played) return;
    const aired = () => ({ airedFor: steady() - since, formerValues: entry.told.formerValues ?? {} });
    const hasComeIn = airedFor > LATEST_MS;
    entry.frame.play(this.whenRowIsFree(itemId), aired, hasComeIn).catch((error) => this.fail(itemId, entry, error));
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
    for (const [itemId, entry] of this.entries) this.tell(itemId, entry, look);
  }

  wearPalette(playlistId: unknown, newsSuitePalette: GraphicColours): void {
    for (const [itemId, entry] of this.entries) {
      if (entry.told.newsSuitePlaylistId === playlistId) this.tell(itemId, entry, { newsSuitePalette });
    }
  }

  async whenStable(itemId: string): Promise<void> {
    await this.entries.get(itemId)?.frame.whenStable();
  }

  private entryFor(itemId: string, command: GraphicCommand): Entry {
    const { template } = command;
    const before = this.entries.get(itemId);
    if (before?.template === template) return before;
    if (before) this.takeOut(itemId);
    const { layer, patience } = this.options;
    const told = { ...this.look, ...command };
    const entry = {
      template,
      told,
      frame: new GraphicFrame(layer, pagesOf(command), composed(dataOf(told)), patience),
    };
    this.entries.set(itemId, entry);
    entry.frame.whenReady().catch((error) => this.fail(itemId, entry, error));
    return entry;
  }

  /** A graphic takes every update as its whole data, so it is told what is new together with all the rest. */
  private tell(itemId: string, entry: Entry, news: Record<string, unknown>): void {
    entry.told = { ...entry.told, ...news };
    entry.frame.update(composed(dataOf(entry.told))).catch((error) => {
      if (entry.frame.isSeen) this.complain('did not take a change', itemId, entry, error);
      else this.fail(itemId, entry, error);
    });
  }

  private takeOut(itemId: string): void {
    const entry = this.entries.get(itemId);
    if (!entry) return;
    this.entries.delete(itemId);
    const left = entry.frame.leave().catch((error) => this.complain('did not leave by itself', itemId, entry, error));
    const gone = Promise.all([this.leaving.get(itemId), left]).then(() => {
      if (this.leaving.get(itemId) === gone) this.leaving.delete(itemId);
    });
    this.leaving.set(itemId, gone);
  }

  /** What stood for the row before finishes its way out first, unless that takes too long. */
  private async whenRowIsFree(itemId: string): Promise<void> {
    const gone = this.leaving.get(itemId);
    if (gone) await Promise.race([gone, sleep(LONGEST_WAY_OUT_MS)]);
  }

  /** A graphic that can't be shown leaves the picture; the others go on. */
  private fail(itemId: string, entry: Entry, error: Error): void {
    if (this.entries.get(itemId) !== entry) return;
    this.entries.delete(itemId);
    void entry.frame.remove();
    this.options.onEnded(itemId);
    this.complain('could not be shown', itemId, entry, error);
  }

  private complain(trouble: string, itemId: string, { template }: Entry, { message }: Error): void {
    this.options.onTrouble(itemId, `${trouble}: ${message}`);
    report({
      level: 'error',
      code: 'GRAPHIC_FAILED',
      title: `A graphic ${trouble}`,
      message: `${template}: ${message}`,
      suggestion: 'Check the template, or install it again.',
      details: { itemId },
    });
  }
}

/** What is pasted from a Mac's file names has letters and marks apart; fonts hold most of them as one. */
const composed = (data: GraphicData): GraphicData =>
  Object.fromEntries(
    Object.entries(data).map(([field, value]) => [field, typeof value === 'string' ? value.normalize() : value]),
  );
