import type { ComponentType } from 'react';
import { Templates } from './Templates.tsx';

export interface DockPanel {
  id: string;
  title: string;
  Panel: ComponentType;
}

/** The tabs of the dock, in their order. A new area adds its panel here. */
export const dockPanels: DockPanel[] = [{ id: 'templates', title: 'Templates', Panel: Templates }];
