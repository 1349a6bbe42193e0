/*
 * Shows one of three tabs, as `tab` on the board says, so other parts can switch it too. The first
 * tab holds the layer panel or, with nothing selected, the graphic's. Going to the trial drops the
 * selection and stops playing.
 */
import { AssistantPanel } from '../assistant/AssistantPanel.tsx';
import { GraphicPanel } from './panel/GraphicPanel.tsx';
import { LayerPanel } from './panel/LayerPanel.tsx';
import { TryPanel } from './panel/TryPanel.tsx';
import { board } from './state/board.ts';

/** What can be set: of the selected layers, else of the graphic. And its trial. */
export function Panel() {
  const { tab, selected, document } = board.use((state) => state);
  const isEmpty = !document.layers.length;
  // The `key` on the values changes with the selection, so the panel is mounted afresh and no
  // half-typed field of one layer carries over to another.
  return (
    <aside className="side">
      <div className="tabs" role="tablist">
        <button type="button" role="tab" aria-selected={tab === 'layer'} onClick={() => board.set({ tab: 'layer' })}>
          {selected.length ? 'Layer' : 'Graphic'}
        </button>
        <button
          type="button"
          role="tab"
          aria-selected={tab === 'try'}
          disabled={isEmpty}
          onClick={() => board.set({ tab: 'try', selected: [], isPlaying: false })}
        >
          Try it
        </button>
        <button
          type="button"
          role="tab"
          aria-selected={tab === 'assistant'}
          onClick={() => board.set({ tab: 'assistant' })}
        >
          Assistant
        </button>
      </div>
      <div className="values" key={tab === 'layer' ? selected.join() : tab}>
        {tab === 'try' && <TryPanel />}
        {tab === 'assistant' && <AssistantPanel />}
        {tab === 'layer' && (selected.length ? <LayerPanel /> : <GraphicPanel />)}
      </div>
    </aside>
  );
}
