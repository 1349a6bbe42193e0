import { useCallback, useEffect, useRef, useState } from 'react';
import { get } from './api.ts';
import { newest } from './newest.ts';
import { attempt, say } from './notices.ts';

/** What a path of the server answers, and a way to ask again; it also does so when what the answer depends on has changed. */
export function useLoaded<T>(path: string, dependsOn?: unknown): [T | undefined, () => Promise<void>] {
  const [value, setValue] = useState<T>();
  const [keep] = useState(() => newest<T>((answer) => setValue(answer)));
  const asked = useRef(0);
  const load = useCallback(async () => {
    asked.current += 1;
    const question = asked.current;
    await attempt(
      'The settings could not be read',
      () => keep(() => get<T>(path)),
      (notice) => question === asked.current && say(notice), // a former question's failure is no news
    );
  }, [path, keep]);
  useEffect(() => {
    void load();
    return () => {
      asked.current += 1;
    };
  }, [load, dependsOn]);
  return [value, load];
}
