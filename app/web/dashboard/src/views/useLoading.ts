import { useEffect, useState } from 'react';

/** Loads what a view shows, at once and whenever it is asked to again. `failure` is what the console says then. */
export function useLoading(load: () => Promise<void>, failure: string) {
  const [isLoading, setLoading] = useState(true);
  const loadAgain = async () => {
    try {
      await load();
    } catch (error) {
      console.error(failure, error);
    }
    setLoading(false);
  };
  useEffect(() => void loadAgain(), []);
  return { isLoading, loadAgain };
}
