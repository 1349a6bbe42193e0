/** The answers that send a request on to another address. */
export const REDIRECTS = [301, 302, 303, 307, 308];

/** Node's own `fetch` ends the process where a server breaks off an answer that it has refused before. */
export const safeFetch = (async (...[address, init]: Parameters<typeof import('undici').fetch>) => {
  const { fetch } = await import('undici');
  return fetch(address, init);
}) as unknown as typeof fetch;

/**
 * A request that is never sent on elsewhere. Told so by `redirect: 'error'`, Node may forget the signal once the answer
 * has begun, and one that never ends would be waited for for ever.
 */
export async function fetchDirectly(address: string, init: RequestInit, send = safeFetch): Promise<Response> {
  const response = await send(address, { ...init, redirect: 'manual' });
  if (!REDIRECTS.includes(response.status)) return response;
  await response.body?.cancel();
  throw new TypeError(`${new URL(address).host} sends on to another address`);
}
