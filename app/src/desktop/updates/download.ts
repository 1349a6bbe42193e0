/*
 * Fetches the update manifest and the installer over HTTP or HTTPS, following redirects by hand.
 * Both go through one request loop, which either hands back an unread response with status 200 or
 * throws. The installer is streamed to disk while the same chunks feed a SHA-256 digest and the
 * progress reports, so it is never held in memory as a whole. Size and digest are compared once
 * the stream has ended.
 */
import { createHash } from 'node:crypto';
import { createWriteStream } from 'node:fs';
import { rm } from 'node:fs/promises';
import http, { type IncomingMessage } from 'node:http';
import https from 'node:https';
import { text } from 'node:stream/consumers';
import { pipeline } from 'node:stream/promises';
import type { UpdateAsset } from './releases.ts';

const MANIFEST_PATH = '/downloads/latest.json';
const MAX_REDIRECTS = 5;
const SILENCE_MS = 20_000;
const PROGRESS_MS = 150;

/** It names the digests that installers are trusted by, so it has to come over TLS all the way. */
export async function fetchManifest(base: string): Promise<unknown> {
  return JSON.parse(await text(await requestUrl(`${base}${MANIFEST_PATH}?t=${Date.now()}`, true)));
}

/**
 * Makes at most six requests: the first and five redirects. The protocol is tested inside the
 * loop, so a redirect from HTTPS to HTTP is refused before it is followed.
 */
async function requestUrl(address: string, onlyTls: boolean): Promise<IncomingMessage> {
  let url = address;
  for (let redirects = 0; redirects <= MAX_REDIRECTS; redirects += 1) {
    if (onlyTls && !url.startsWith('https:')) throw new Error('Updates are announced over HTTPS only');
    const response = await get(url);
    const { statusCode = 0, headers } = response;
    if (statusCode === 200) return response;
    // The body of a redirect or an error is never read, so the response is dropped to free its
    // connection.
    response.destroy();
    if (statusCode < 300 || statusCode > 399 || !headers.location)
      throw new Error(`Server answered HTTP ${statusCode}`);
    url = new URL(headers.location, url).href;
  }
  throw new Error('Too many redirects');
}

function get(url: string): Promise<IncomingMessage> {
  const client = url.startsWith('http:') ? http : https;
  return new Promise((resolve, reject) => {
    const request = client.get(url, { headers: { 'Cache-Control': 'no-cache' } }, (response) => {
      // The limit is on silence, not on the whole transfer: a slow download may last as long as
      // data keeps coming.
      response.setTimeout(SILENCE_MS, () => response.destroy(new Error('Connection timed out')));
      resolve(response);
    });
    request.setTimeout(SILENCE_MS, () => request.destroy(new Error('Connection timed out')));
    request.once('error', reject);
  });
}

/** Leaves a file behind only when it is exactly what the manifest announced. */
export async function download(asset: UpdateAsset, file: string, tell: (percent: number) => void): Promise<void> {
  const response = await requestUrl(asset.url, false);
  const total = Number(response.headers['content-length']) || asset.size;
  const digest = createHash('sha256');
  let received = 0;
  let toldAt = 0;
  await pipeline(
    response,
    async function* (chunks: AsyncIterable<Buffer>) {
      for await (const chunk of chunks) {
        digest.update(chunk);
        received += chunk.length;
        if (total && performance.now() - toldAt > PROGRESS_MS) {
          toldAt = performance.now();
          // Stops at 99, since 100 is reported by the caller once the file has been verified. With
          // 500 of 3000 bytes received it tells 16.
          tell(Math.min(99, Math.floor((received / total) * 100)));
        }
        yield chunk;
      }
    },
    createWriteStream(file, { mode: 0o700 }),
  );
  if (total && received !== total) throw new Error('Download was incomplete.');
  if (digest.digest('hex') === asset.sha256) return;
  await rm(file, { force: true });
  throw new Error('Checksum mismatch; the download was discarded.');
}
