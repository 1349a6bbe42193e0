import { desk } from '../desk.ts';

/** What the keys of this window aim at: its tab keeps it over a reload, and nobody else changes it. */
const KEPT = 'torva-aim';

export function rememberAim(): void {
  const kept = sessionStorage.getItem(KEPT);
  if (kept) desk.set(JSON.parse(kept));
  let before = desk.get();
  desk.subscribe(() => {
    const { selected, current, aim } = desk.get();
    if (selected === before.selected && current === before.current && aim === before.aim) return;
    before = desk.get();
    sessionStorage.setItem(KEPT, JSON.stringify({ selected, current, aim }));
  });
}
