/** What this browser keeps under a name; nothing where it was cut off while it was written, or may keep nothing. */
export function readKept<Value>(name: string, storage?: Storage): Value | null {
  try {
    return JSON.parse((storage ?? localStorage).getItem(name) ?? 'null');
  } catch {
    return null;
  }
}

export const writeKept = (name: string, value: unknown, storage = localStorage) =>
  storage.setItem(name, JSON.stringify(value));
