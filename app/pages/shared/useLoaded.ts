import { useCallback, useEffect, useState } from 'react';
import { get } from './api.ts';
import { attempt } from './notices.ts';

/** What a path of the server answers, and a way to ask again. */
export function useLoaded<T>(path: string): [T | undefined, () => Promise<void>] {
  const [value, setValue] = useState<T>();
  const load = useCallback(async () => {
    const answer = await attempt('The settings could not be read', () => get<T>(path));
    if (answer !== undefined) setValue(answer);
  }, [path]);
  useEffect(() => void load(), [load]);
  return [value, load];
}
