const REDIRECTS = [301, 302, 303, 307, 308];

/**
 * A request that is never sent on elsewhere. Told so by `redirect: 'error'`, Node may forget the signal once the answer
 * has begun, and one that never ends would be waited for for ever.
 */
export async function fetchDirectly(address: string, init: RequestInit, send: typeof fetch = fetch): Promise<Response> {
  const response = await send(address, { ...init, redirect: 'manual' });
  if (!REDIRECTS.includes(response.status)) return response;
  await response.body?.cancel();
  throw new TypeError(`${new URL(address).host} sends on to another address`);
}
