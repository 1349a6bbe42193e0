import { useCallback, useEffect, useState } from 'react';
import { get } from './api.ts';
import { newest } from './newest.ts';
import { attempt } from './notices.ts';

/** What a path of the server answers, and a way to ask again. */
export function useLoaded<T>(path: string): [T | undefined, () => Promise<void>] {
  const [value, setValue] = useState<T>();
  const [keep] = useState(() => newest<T>((answer) => setValue(answer)));
  const load = useCallback(async () => {
    await attempt('The settings could not be read', () => keep(() => get<T>(path)));
  }, [path, keep]);
  useEffect(() => void load(), [load]);
  return [value, load];
}
