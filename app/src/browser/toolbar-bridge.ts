import type { BridgeLink, PageBridge } from '../platform/DesktopPlatform.ts';

type Listener = (...values: unknown[]) => void;

/** What the page with the browser's controls and its picture may ask. It runs inside that page. */
const members = (link: BridgeLink) => ({
  command: (name: string, value?: string) => link.request('action-browser:command', name, value),
  input: (input: object) => link.send('action-browser:input', input),
  onState: (listener: Listener) => link.on('action-browser:state', listener),
  onPicture: (listener: Listener) => link.on('action-browser:picture', listener),
});

export const toolbarBridge: PageBridge = { name: 'torvaBrowser', members: [members] };
