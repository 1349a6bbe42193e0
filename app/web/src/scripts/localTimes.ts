import { parseStoredTime } from '../../../shared/storedTime.ts';

type Stored = string | null | undefined;

// Made once: a list of many thousand accounts would wait for them.
const date = new Intl.DateTimeFormat();
const hour = new Intl.DateTimeFormat(undefined, { hour: '2-digit', minute: '2-digit' });

export const localDate = (stored: Stored) => {
  const time = parseStoredTime(stored);
  return time === null ? '' : date.format(time);
};

export const localDateAndTime = (stored: Stored) => {
  const time = parseStoredTime(stored);
  if (time === null) return '';
  return `${localDate(stored)} ${hour.format(time)}`;
};
