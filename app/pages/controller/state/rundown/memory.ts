import { readKept, writeKept } from '../../../shared/kept.ts';
import { type Desk, desk } from '../desk.ts';

/** What the keys of this window aim at: its tab keeps it over a reload, and nobody else changes it. */
const KEPT = 'torva-aim';
const PARTS = ['selected', 'picked', 'current', 'started', 'aim'] as const;

export function rememberAim(): void {
  desk.set(readKept<Partial<Desk>>(KEPT, sessionStorage) ?? {});
  let before = desk.get();
  desk.subscribe(() => {
    const now = desk.get();
    if (PARTS.every((part) => now[part] === before[part])) return;
    before = now;
    writeKept(KEPT, Object.fromEntries(PARTS.map((part) => [part, now[part]])), sessionStorage);
  });
}
