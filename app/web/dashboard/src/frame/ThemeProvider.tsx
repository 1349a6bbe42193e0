/*
 * Keeps the chosen theme, works out the one in force, and puts that as a class on the root
 * element. Both are shared through the context.
 */
import { createContext, type ReactNode, useContext, useLayoutEffect, useState } from 'react';
import { recall, remember } from '../memory.ts';

interface ThemeState {
  /** The choice: `light`, `dark` or `system`. */
  theme: string;
  setTheme(theme: string): void;
  /** What that comes to here and now. */
  actualTheme: string;
}

const KEPT = 'torva-theme';
const Theme = createContext<ThemeState | null>(null);

export function useTheme(): ThemeState {
  const state = useContext(Theme);
  if (!state) throw new Error('useTheme must be used within a ThemeProvider');
  return state;
}

export function ThemeProvider({ children }: { children: ReactNode }) {
  const [theme, choose] = useState(() => recall(KEPT) || 'system');
  const [actualTheme, setActualTheme] = useState('light');

  // A layout effect runs before the browser paints, so the page does not flash in the wrong theme.
  useLayoutEffect(() => {
    const systemIsDark = matchMedia('(prefers-color-scheme: dark)');
    const apply = () => {
      const inForce = theme === 'system' ? (systemIsDark.matches ? 'dark' : 'light') : theme;
      const { classList } = document.documentElement;
      // Takes off the theme's own classes only; others on the root element stay.
      classList.remove('light', 'dark');
      classList.value += ` ${inForce}`;
      setActualTheme(inForce);
    };
    apply();
    // Only 'system' has to follow the device; choosing another theme removes the listener.
    if (theme !== 'system') return;
    systemIsDark.addEventListener('change', apply);
    return () => systemIsDark.removeEventListener('change', apply);
  }, [theme]);

  const setTheme = (chosen: string) => {
    remember(KEPT, chosen);
    choose(chosen);
  };
  return <Theme value={{ theme, setTheme, actualTheme }}>{children}</Theme>;
}
