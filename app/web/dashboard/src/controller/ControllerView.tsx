/*
 * Lays out the controller's desk around one playlist, which the toolbar, the panel and the keys
 * share. The previews and the templates get just the one playlist function they need. Presses on a
 * row go through `useCopying`, whose copying state the toolbar shows and starts, and the toolbar's
 * live mode also reaches the panel.
 */
import { PlaylistPanel } from './PlaylistPanel.tsx';
import { Renders } from './Renders.tsx';
import { Templates } from './Templates.tsx';
import { Toolbar } from './toolbar/Toolbar.tsx';
import { useCopying } from './useCopying.ts';
import { useKeys } from './useKeys.ts';
import { useMode } from './useMode.ts';
import { usePlaylist } from './usePlaylist.ts';
import './controller.css';

export function ControllerView() {
  const playlist = usePlaylist();
  const { isCopying, startCopyAttributes, pressRow } = useCopying(playlist);
  const [isLive, toggleLive] = useMode('Going live! (mocked)', 'Stopped broadcast (mocked)');
  useKeys(playlist);
  return (
    <section className="desk">
      <Toolbar
        playlist={playlist}
        isLive={isLive}
        toggleLive={toggleLive}
        isCopying={isCopying}
        startCopyAttributes={startCopyAttributes}
      />
      <div className="side">
        <Renders clearChannels={playlist.clearChannels} />
        <Templates addRow={playlist.addRow} />
      </div>
      <PlaylistPanel playlist={playlist} isLive={isLive} pressRow={pressRow} />
    </section>
  );
}
