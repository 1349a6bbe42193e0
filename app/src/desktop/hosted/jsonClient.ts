import type http from 'node:http';
import type { IncomingHttpHeaders } from 'node:http';
import https from 'node:https';
import { messageOf } from '../../utils/errors.ts';

/** Of silence, not of work: a slow answer may take as long as it moves. */
const SILENCE_MS = 30_000;

export interface JsonRequest {
  method?: string;
  headers?: Record<string, string>;
  body?: unknown;
}

export interface JsonAnswer {
  statusCode: number;
  headers: IncomingHttpHeaders;
  /** Null for an empty body. */
  data: unknown;
}

/** Sends a request and reads the JSON answer, whatever its status. */
export type Requester = (path: string, request?: JsonRequest) => Promise<JsonAnswer>;

/** Where the hosted service answers. */
export interface HostedAddress {
  /** Host name of its application domain, with a port unless that is 443. */
  host: string;
  /** Where any browser opens its website. */
  website: string;
  /** Where any browser opens the outputs of its teams. */
  outputs: string;
  /** The one certificate to trust, for a service that has made its own. */
  certificate?: string;
}

/** Talks to the hosted service, over TLS only. */
export function hostedRequester(address: () => Promise<HostedAddress>): Requester {
  return async (path, request) => {
    const { host, certificate } = await address().catch((error) => {
      throw unreachable('Torva server', error);
    });
    const send = https.request(`https://${host}`, { ...optionsOf(path, request), ca: certificate });
    return readJson(send, request?.body, 'Torva server', 'response from the Torva server');
  };
}

function optionsOf(path: string, { method = 'GET', headers = {} }: JsonRequest = {}) {
  return { path, method, headers: { ...headers }, timeout: SILENCE_MS };
}

const unreachable = (server: string, error: unknown) =>
  new Error(`Could not connect to the ${server}: ${messageOf(error)}`, { cause: error });

async function readJson(
  request: http.ClientRequest,
  body: unknown,
  server: string,
  response: string,
): Promise<JsonAnswer> {
  const {
    statusCode = 0,
    headers,
    text,
  } = await exchange(request, body).catch((error) => {
    throw unreachable(server, error);
  });
  try {
    return { statusCode, headers, data: text ? JSON.parse(text) : null };
  } catch {
    throw new Error(`Could not read the ${response}.`);
  }
}

function exchange(request: http.ClientRequest, body: unknown) {
  return new Promise<{ statusCode?: number; headers: IncomingHttpHeaders; text: string }>((resolve, reject) => {
    request.once('timeout', () => request.destroy(new Error('no answer')));
    request.once('error', reject);
    request.once('response', (response) => {
      const chunks: Buffer[] = [];
      response.on('data', (chunk) => chunks.push(chunk));
      response.once('error', reject);
      response.once('end', () => {
        const { statusCode, headers } = response;
        resolve({ statusCode, headers, text: Buffer.concat(chunks).toString() });
      });
    });
    if (body === undefined) return request.end();
    const json = Buffer.from(JSON.stringify(body));
    request.setHeader('Content-Type', 'application/json').setHeader('Content-Length', json.length);
    request.end(json);
  });
}
