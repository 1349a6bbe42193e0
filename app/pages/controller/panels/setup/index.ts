import type { ComponentType } from 'react';
import { desktop } from '../../../shared/desktop.ts';
import { Background } from './Background.tsx';
import { Buckets } from './Buckets.tsx';
import { Colours } from './Colours.tsx';
import { Connections } from './Connections.tsx';
import { DataSources } from './DataSources.tsx';
import { Fonts } from './Fonts.tsx';
import { Logos } from './Logos.tsx';
import { NewsPalette } from './NewsPalette.tsx';
import { Outputs } from './Outputs.tsx';
import { OwnTemplates } from './OwnTemplates.tsx';
import { People } from './People.tsx';
import { Remote } from './Remote.tsx';
import { Subtitles } from './Subtitles.tsx';
import { ThisDesktop } from './ThisDesktop.tsx';

/** What is set before a show. A new area adds its page here; what is used during a show belongs into the dock. */
export const setupPages: { title: string; Page: ComponentType }[] = [
  { title: 'Colours', Page: Colours },
  { title: 'News palette', Page: NewsPalette },
  { title: 'Font', Page: Fonts },
  { title: 'Logos', Page: Logos },
  { title: 'Background', Page: Background },
  { title: 'Subtitles', Page: Subtitles },
  { title: 'Data sources', Page: DataSources },
  { title: 'Connections', Page: Connections },
  { title: 'Own templates', Page: OwnTemplates },
  { title: 'Buckets', Page: Buckets },
  ...(desktop ? [{ title: 'Outputs', Page: Outputs }] : []),
  { title: 'People', Page: People },
  { title: 'Remote', Page: Remote },
  ...(desktop ? [{ title: 'This desktop', Page: ThisDesktop }] : []),
];
