import { parseStoredTime } from '../../../shared/storedTime.ts';

type Stored = string | null | undefined;

export const localDate = (stored: Stored) => {
  const time = parseStoredTime(stored);
  return time === null ? '' : new Date(time).toLocaleDateString();
};

export const localDateAndTime = (stored: Stored) => {
  const time = parseStoredTime(stored);
  if (time === null) return '';
  return `${localDate(stored)} ${new Date(time).toLocaleTimeString([], { hour: '2-digit', minute: '2-digit' })}`;
};
