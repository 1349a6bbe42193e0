import { keysOf } from './deck.ts';
import { network } from './network.ts';
import { chooseBy, player, removeTrack } from './player.ts';

const isField = (target: EventTarget | null): target is HTMLElement =>
  target instanceof HTMLElement && target.matches('input:not([type="range"]), select');
/** Enter sends a form, and only while its field has the focus. */
const endsTyping = (target: EventTarget | null) => isField(target) && !target.closest('form');

/** The keys of the page. F1 to F3 act also while somebody types. */
export function listenToKeys(): void {
  window.addEventListener('keydown', (event) => {
    const { key, target, repeat } = event;
    const place = ['F1', 'F2', 'F3'].indexOf(key);
    if (place >= 0) {
      event.preventDefault();
      if (!repeat) keysOf()[place]!.act?.();
    } else if (key === 'Escape' || (key === 'Enter' && endsTyping(target))) (target as HTMLElement).blur();
    else if (!isField(target)) obey(event);
  });
  // A click must not leave a button focused: Enter and Space would press it again.
  window.addEventListener('mousedown', (event) => {
    if (event.target instanceof Element && event.target.closest('button')) event.preventDefault();
  });
}

function obey(event: KeyboardEvent): void {
  const { key } = event;
  const { watched } = network.get();
  const { chosen } = player.get();
  const step = { ArrowDown: 1, ArrowUp: -1 }[key];
  if (step && !watched) chooseBy(step);
  else if (key === 'Delete' && chosen && !watched) removeTrack(chosen);
  else if (key === '/') document.querySelector<HTMLElement>('[data-find]')?.focus();
  else return;
  event.preventDefault();
}
