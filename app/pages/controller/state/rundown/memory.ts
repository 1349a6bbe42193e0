import { readKept, writeKept } from '../../../shared/kept.ts';
import { type Desk, desk } from '../desk.ts';

/** What the keys of this window aim at: its tab keeps it over a reload, and nobody else changes it. */
const KEPT = 'torva-aim';

export function rememberAim(): void {
  desk.set(readKept<Partial<Desk>>(KEPT, sessionStorage) ?? {});
  let before = desk.get();
  desk.subscribe(() => {
    const { selected, current, aim } = desk.get();
    if (selected === before.selected && current === before.current && aim === before.aim) return;
    before = desk.get();
    writeKept(KEPT, { selected, current, aim }, sessionStorage);
  });
}
