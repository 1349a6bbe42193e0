/** One `Cookie` header: the last value of each name, without those that were cleared. */
export function normalizeCookieHeader(raw: unknown): string {
  if (typeof raw !== 'string') return '';
  const cookies = new Map<string, string>();
  for (const part of raw.split(';')) {
    const [, name, value] = /^\s*([^=\s][^=]*?)\s*=\s*(.*?)\s*$/s.exec(part) ?? [];
    if (!name) continue;
    if (value) cookies.set(name, value);
    else cookies.delete(name);
  }
  return [...cookies].map(([name, value]) => `${name}=${value}`).join('; ');
}

/** The session that an answer sets, as the `Cookie` header of the next request. */
export function extractSessionCookie(setCookie: string | string[] | undefined): string {
  const set = [setCookie ?? []].flat();
  return normalizeCookieHeader(set.map((cookie) => cookie.split(';')[0]).join(';'));
}
