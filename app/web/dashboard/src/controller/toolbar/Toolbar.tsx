/*
 * Shows the controller's tools and owns the dialogs that they open. Live and copying state come
 * from the caller, while the subtitle and link modes live here and only light their buttons and
 * show a message. Rows are changed through `playlist` alone: inserting goes through a dialog, and
 * clearing goes straight to `clearRows`, which asks first. Saving and loading end in an alert.
 */
import {
  Captions,
  Copy,
  Folder,
  FolderOpen,
  Link,
  ListPlus,
  Radio,
  Save,
  SlidersHorizontal,
  Trash2,
} from 'lucide-react';
import { useState } from 'react';
import { DropdownMenuSeparator } from '../../kit/DropdownMenu.tsx';
import { ControllerSettingsDialog } from '../dialogs/ControllerSettingsDialog.tsx';
import { InsertMultipleDialog } from '../dialogs/InsertMultipleDialog.tsx';
import { LoadProjectDialog, type SavedProjectEntry } from '../dialogs/LoadProjectDialog.tsx';
import { SaveProjectDialog } from '../dialogs/SaveProjectDialog.tsx';
import { useMode } from '../useMode.ts';
import type { Playlist } from '../usePlaylist.ts';
import { ToolbarButton, ToolbarSeparator } from './ToolbarButton.tsx';
import { ToolbarMenu, ToolbarMenuItem } from './ToolbarMenu.tsx';

interface Options {
  playlist: Playlist;
  isLive: boolean;
  toggleLive(): void;
  isCopying: boolean;
  startCopyAttributes(): void;
}

/** They stand for the projects that somebody will have: nothing is stored yet. */
const SAVED_PROJECTS: SavedProjectEntry[] = [
  { id: '1', name: 'Morning Show', date: '2024-01-15' },
  { id: '2', name: 'Sports Broadcast', date: '2024-01-14' },
];

/**
 * Names the dialogs for `open` and `stateOf`; a new dialog needs a name here and an element below.
 */
type Dialog = 'save' | 'load' | 'insert' | 'settings';

export function Toolbar({ playlist, isLive, toggleLive, isCopying, startCopyAttributes }: Options) {
  // One value for all dialogs, so no two can be open at once; undefined means that none is.
  const [open, setOpen] = useState<Dialog>();
  const [isBesideSubtitles, toggleSubtitles] = useMode(
    'Adapt to subtitles enabled (mocked)',
    'Adapt to subtitles disabled (mocked)',
  );
  const [isMultiLink, toggleMultiLink] = useMode(
    'Multi-link mode activated (mocked)',
    'Multi-link mode deactivated (mocked)',
  );
  // Makes the `isOpen` and `onClose` pair for one dialog, to be spread into it. The dialogs stay
  // rendered while closed, so each gets a fresh pair at every render.
  const stateOf = (dialog: Dialog) => ({
    isOpen: open === dialog,
    // Closes only its own dialog. The close event of a dialog element comes late and calls this
    // again: if 'load' was opened in the meantime, the late call from 'save' finds another name
    // and leaves it open.
    onClose: () => setOpen((open) => (open === dialog ? undefined : open)),
  });

  return (
    <>
      <div className="tools">
        <ToolbarMenu trigger={<ToolbarButton icon={Folder} label="File" dropdown />}>
          <ToolbarMenuItem icon={Save} label="Save Project" onClick={() => setOpen('save')} />
          <ToolbarMenuItem icon={FolderOpen} label="Open Project" onClick={() => setOpen('load')} />
          <DropdownMenuSeparator />
          <ToolbarMenuItem icon={Trash2} label="Clear All" isDangerous onClick={playlist.clearRows} />
        </ToolbarMenu>
        <ToolbarSeparator />
        <ToolbarButton icon={Radio} label={isLive ? 'On Air' : 'Go Live'} active={isLive} onClick={toggleLive} />
        <ToolbarSeparator />
        <ToolbarButton icon={ListPlus} label="Insert" onClick={() => setOpen('insert')} />
        <ToolbarButton icon={Captions} label="Subs" active={isBesideSubtitles} onClick={toggleSubtitles} />
        <ToolbarButton icon={Link} label="Link" active={isMultiLink} onClick={toggleMultiLink} />
        <ToolbarButton icon={Copy} label="Copy" active={isCopying} onClick={startCopyAttributes} />
        <ToolbarButton icon={SlidersHorizontal} aria-label="Settings" onClick={() => setOpen('settings')} />
      </div>
      <InsertMultipleDialog {...stateOf('insert')} insertRows={playlist.insertRows} />
      <SaveProjectDialog {...stateOf('save')} onSave={(name) => alert(`Project "${name}" saved! (mocked)`)} />
      <LoadProjectDialog
        {...stateOf('load')}
        projects={SAVED_PROJECTS}
        onLoad={(id) => alert(`Project "${id}" loaded! (mocked)`)}
      />
      <ControllerSettingsDialog {...stateOf('settings')} />
    </>
  );
}
