/*
 * Runs the drawing on the board as a live graphic, kept in one store together with its data and
 * whether it is in. Beginning creates, loads and plays it; afterwards it can be taken out, brought
 * in again or given new values until the end disposes of it. Without a graphic, those calls change
 * only the store.
 */
import { createDesignedGraphic } from '../../../../graphics/designer/inDesigner.ts';
import type { DesignerDocument } from '../../../../shared/designer/document.ts';
import type { GraphicData, OgrafGraphic } from '../../../../shared/graphicPage.ts';
import { wordsOf } from '../../../shared/api.ts';
import { createStore } from '../../../shared/store.ts';
import { board } from './board.ts';
import { placementOf } from './placement.ts';

type Graphic = HTMLElement & OgrafGraphic;

interface Trial {
  /** The drawing that is tried, as it was when that began. */
  document: DesignerDocument | null;
  graphic: Graphic | null;
  data: GraphicData;
  isIn: boolean;
  problem: string;
}

const NOTHING: Trial = { document: null, graphic: null, data: {}, isIn: false, problem: '' };

export const trial = createStore<Trial>(NOTHING);

/** Plays the drawing as a save of it would be played. */
export async function begin(): Promise<void> {
  const { document } = board.get();
  const placement = placementOf(document);
  trial.set({ ...NOTHING, document, data: { placement } });
  try {
    const graphic = await createDesignedGraphic({ ...document, sourcePlacement: placement });
    // The trial may have ended, or begun with another drawing, during the wait; a graphic that
    // comes too late is dropped.
    if (trial.get().document !== document) return;
    trial.set({ graphic });
    // Read from the store again, as values may have been told while the graphic was being made.
    await graphic.load({ data: trial.get().data });
    await bringIn();
  } catch (error) {
    if (trial.get().document === document) trial.set({ problem: wordsOf(error) });
  }
}

export function end(): void {
  void trial.get().graphic?.dispose({});
  trial.set(NOTHING);
}

export async function bringIn(): Promise<void> {
  trial.set({ isIn: true });
  await trial.get().graphic?.playAction({});
}

export async function takeOut(): Promise<void> {
  trial.set({ isIn: false });
  await trial.get().graphic?.stopAction({});
}

export function tell(values: GraphicData): void {
  // Merged, so that the placement and earlier values are sent along with each update.
  const data = { ...trial.get().data, ...values };
  trial.set({ data });
  void trial.get().graphic?.updateAction({ data });
}
