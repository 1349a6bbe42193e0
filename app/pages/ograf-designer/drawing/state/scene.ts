import { createLineMeasure } from '../../../../graphics/designer/lineWidth.ts';
import type { DesignerDocument } from '../../../../shared/designer/document.ts';
import { Scene } from '../../../../shared/designer/Scene.ts';
import { createStore } from '../../../shared/store.ts';
import { board } from './board.ts';

const lines = createLineMeasure();
/** Counts arrivals: texts are as wide as their font. */
const fonts = createStore({ arrived: 0 });
document.fonts.addEventListener('loadingdone', () => {
  lines.forget();
  latest = undefined;
  fonts.set({ arrived: fonts.get().arrived + 1 });
});

let latest: Scene | undefined;

/** The drawing as it lies at any time, for whatever is drawn over and beside its picture. */
export function sceneOf(document: DesignerDocument): Scene {
  if (latest?.document !== document) {
    latest = new Scene(document, { textOf: ({ content }) => content, widthOf: lines.widthOf });
  }
  return latest;
}

export function useScene(): Scene {
  fonts.use(({ arrived }) => arrived);
  return sceneOf(board.use(({ document }) => document));
}
