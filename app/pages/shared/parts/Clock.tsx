/*
 * Shows the time of day in 24-hour form, kept current by `useNow`.
 */
import { useNow } from '../now.ts';

export const Clock = () => <div className="clock">{new Date(useNow()).toLocaleTimeString('en-GB')}</div>;
