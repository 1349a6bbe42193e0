import type { BridgeLink, GuestInput } from '../../shared/desktop.ts';

/** What the page with the browser's controls and its picture may ask. It runs inside that page. */
const members = (link: BridgeLink) => ({
  command: link.asking('action-browser:command'),
  input: (input: GuestInput) => link.send('action-browser:input', input),
  onState: link.hearing('action-browser:state'),
  onPicture: link.hearing('action-browser:picture'),
});

export type BrowserControls = ReturnType<typeof members>;
export const toolbarBridge = { name: 'torvaBrowser', members: [members] };
