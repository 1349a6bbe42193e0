/** The sibling web product's public address, when one is configured. */
function readKalvoOrigin(): URL | undefined {
  const setting = process.env.TORVA_KALVO_ORIGIN;
  if (!setting) return undefined;
  const url = new URL(setting);
  // A bare host passes because URL adds the final slash; /kalvo without one, a query, a fragment
  // or credentials make href differ, and it throws.
  const plain = [`${url.origin}/`, `${url.origin}/kalvo/`].includes(url.href);
  const schemes = process.env.NODE_ENV === 'production' ? ['https:'] : ['https:', 'http:'];
  if (plain && schemes.includes(url.protocol)) return url;
  throw new Error('TORVA_KALVO_ORIGIN must be a public URL at / or /kalvo/ (HTTPS in production).');
}

/**
 * Runs on import, so a bad setting throws there.
 */
export const kalvoOrigin = readKalvoOrigin();
