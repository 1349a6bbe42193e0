/*
 * Offers the three themes as buttons. The pressed one is the choice, not its result: with 'system'
 * on a dark device, System is pressed and Dark is not.
 */
import { Laptop, Moon, Sun } from 'lucide-react';
import { Sign } from '../kit/Sign.tsx';
import { useTheme } from './ThemeProvider.tsx';

const THEMES = [
  ['light', 'Light', '☀️', Sun],
  ['dark', 'Dark', '🌙', Moon],
  ['system', 'System', '💻', Laptop],
] as const;

export function ThemeToggle() {
  const { theme, setTheme } = useTheme();
  return (
    <div className="theme-toggle">
      {THEMES.map(([value, label, sign, icon]) => (
        <button type="button" key={value} aria-pressed={value === theme} onClick={() => setTheme(value)}>
          <Sign icon={icon}>{sign}</Sign> {label}
        </button>
      ))}
    </div>
  );
}
