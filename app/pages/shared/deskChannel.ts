/** What other pages of this computer may ask the controller for. */
export interface DeskRequest {
  /** Open this saved rundown. */
  open: string;
}

const channel = new BroadcastChannel('torva-desk');

export const askDesk = (request: DeskRequest) => channel.postMessage(request);

export const onDeskRequest = (run: (request: DeskRequest) => void) =>
  channel.addEventListener('message', ({ data }: MessageEvent<DeskRequest>) => run(data));
