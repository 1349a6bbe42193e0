import type { ComponentType } from 'react';
import { desktop } from '../../shared/desktop.ts';
import { loadSwitchers } from '../state/devices/switcher.ts';
import { LiveInputPanel } from './LiveInput.tsx';
import { MediaPanel } from './Media.tsx';
import { MusicPanel } from './Music.tsx';
import { PrompterPanel } from './Prompter.tsx';
import { SwitcherPanel } from './Switcher.tsx';
import { Templates } from './Templates.tsx';
import { Timer } from './Timer.tsx';

export interface DockPanel {
  id: string;
  title: string;
  Panel: ComponentType;
  /** What its tab does beside showing it. */
  refresh?: () => unknown;
}

/** The tabs of the dock, in their order. A new area adds its panel here. */
export const dockPanels: DockPanel[] = [
  { id: 'templates', title: 'Templates', Panel: Templates },
  { id: 'media', title: 'Media', Panel: MediaPanel },
  { id: 'switcher', title: 'Switcher', Panel: SwitcherPanel, refresh: loadSwitchers },
  ...(desktop ? [{ id: 'live-input', title: 'Live input', Panel: LiveInputPanel }] : []),
  { id: 'music', title: 'Music', Panel: MusicPanel },
  { id: 'timer', title: 'Timer', Panel: Timer },
  { id: 'prompter', title: 'Prompter', Panel: PrompterPanel },
];
