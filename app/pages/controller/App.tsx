import { useEffect, useState } from 'react';
import { AboutFile } from './panels/media/AboutFile.tsx';
import { Deck } from './parts/Deck.tsx';
import { Dock } from './parts/Dock.tsx';
import { Files } from './parts/Files.tsx';
import { FillFromSource } from './parts/FillFromSource.tsx';
import { Foot } from './parts/Foot.tsx';
import { Form } from './parts/Form.tsx';
import { Keys } from './parts/Keys.tsx';
import { Output } from './parts/Output.tsx';
import { Rundown } from './parts/Rundown.tsx';
import { Setup } from './parts/Setup.tsx';
import { TopBar } from './parts/TopBar.tsx';
import { desk, type Sheet } from './state/desk.ts';
import { listenToKeys } from './state/keyboard.ts';

/** What lies under each sheet: nobody gets there by keys either. */
const COVERED: Partial<Record<NonNullable<Sheet>, readonly ('form' | 'dock')[]>> = {
  setup: ['form', 'dock'],
  keys: ['dock'],
  fill: ['dock'],
  file: ['form'],
};

export function App() {
  const sheet = desk.use((state) => state.sheet);
  const [clearHeld, setClearHeld] = useState(false);
  useEffect(() => listenToKeys(setClearHeld), []);
  useCloseOutside(sheet !== null);
  useTabInto(sheet);
  const covered = (sheet && COVERED[sheet]) ?? [];
  return (
    <>
      <TopBar />
      <Rundown />
      <Output output={1} />
      <Output output={2} />
      <Form inert={covered.includes('form')} />
      <Dock inert={covered.includes('dock')} />
      <Deck clearHeld={clearHeld} />
      <Foot />
      {sheet === 'files' && <Files />}
      {sheet === 'keys' && <Keys />}
      {sheet === 'setup' && <Setup />}
      {sheet === 'fill' && <FillFromSource />}
      {sheet === 'file' && <AboutFile />}
    </>
  );
}

/** A press outside closes a sheet, and still does what it was meant for. */
function useCloseOutside(open: boolean) {
  useEffect(() => {
    if (!open) return;
    const close = ({ target }: PointerEvent) => {
      if (target instanceof Element && target.closest('.sheet, [aria-expanded=true], .foot')) return;
      // What was typed in it is stored once its field is left.
      (document.activeElement as HTMLElement | null)?.blur();
      desk.set({ sheet: null });
    };
    window.addEventListener('pointerdown', close);
    return () => window.removeEventListener('pointerdown', close);
  }, [open]);
}

/** Whoever opens a sheet by key goes on in it, and after it has closed from where he opened it. */
function useTabInto(sheet: Sheet) {
  useEffect(() => {
    const opener = document.activeElement;
    const opened = document.querySelector<HTMLElement>('.sheet');
    if (!sheet || !opened || !(opener instanceof HTMLElement) || !opener.matches('button:focus-visible')) return;
    opened.tabIndex = -1;
    opened.focus();
    return () => {
      if (document.activeElement !== document.body) return;
      opener.focus();
      opener.blur(); // the keys are for the rundown again
    };
  }, [sheet]);
}
