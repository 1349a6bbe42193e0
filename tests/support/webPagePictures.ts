import assert from 'node:assert/strict';
import { once } from 'node:events';
import { WebSocket } from 'ws';

export interface WebPagePicture {
  /** Empty when there is none. */
  jpeg: Buffer;
  priority: number;
}

/** What an output's page is sent of the web page that it shows. */
export function openPictures(url: string, output: number, headers: Record<string, string> = { Origin: url }) {
  const address = `${url.replace('http', 'ws')}/api/action-browser/stream/${output}`;
  const channel = new WebSocket(address, { headers });
  const arrived: Buffer[] = [];
  channel.on('message', (packet: Buffer) => arrived.push(packet));
  const next = async (): Promise<WebPagePicture> => {
    while (arrived.length === 0) await once(channel, 'message');
    const packet = arrived.shift()!;
    assert.equal(packet.length, 8 + packet.readUInt32BE(0));
    return { jpeg: packet.subarray(8), priority: packet.readInt32BE(4) };
  };
  return { channel, next };
}
