import type { BridgeLink, DesktopEvents, DesktopRequests, GuestInput } from '../../shared/desktop.ts';

/** What the page with the browser's controls and its picture may ask. It runs inside that page. */
const members = (link: BridgeLink) => ({
  command: (...values: Parameters<DesktopRequests['action-browser:command']>) =>
    link.request('action-browser:command', ...values),
  input: (input: GuestInput) => link.send('action-browser:input', input),
  onState: (listener: (...values: DesktopEvents['action-browser:state']) => void) =>
    link.on('action-browser:state', listener),
  onPicture: (listener: (...values: DesktopEvents['action-browser:picture']) => void) =>
    link.on('action-browser:picture', listener),
});

export type BrowserControls = ReturnType<typeof members>;
export const toolbarBridge = { name: 'torvaBrowser', members: [members] };
