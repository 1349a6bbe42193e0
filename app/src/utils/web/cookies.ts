import { percentDecoded } from '../looseValues.ts';

/** Every value that a `Cookie` header has under a name. Those set for the longest path come first. */
export function cookiesNamed(name: string, header = ''): string[] {
  const cookies = header.split(';').map((cookie) => cookie.trim());
  const named = cookies.filter((cookie) => cookie.startsWith(`${name}=`));
  return named.map((cookie) => percentDecoded(cookie.slice(name.length + 1)));
}
