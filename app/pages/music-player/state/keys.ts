import { commandOf, type KeyCommand, pressOf } from '../../controller/model/keys.ts';
import { desk } from '../../controller/state/desk.ts';
import { keysOf } from './deck.ts';
import { chooseThereBy, isPlayer, network } from './network.ts';
import { chooseBy, moveChosen, player, removeTrack } from './player.ts';

const isField = (target: EventTarget | null): target is HTMLElement =>
  target instanceof HTMLElement && target.matches('input:not([type="range"]), select');
/** Enter sends a form, and only while its field has the focus. */
const endsTyping = (target: EventTarget | null) => isField(target) && !target.closest('form');

/** The keys of the page, as the controller has them. F1 to F3 act also while somebody types. */
export function listenToKeys(): void {
  window.addEventListener('keydown', (event) => {
    if (event.isComposing) return;
    const { key, target, repeat } = event;
    const place = ['F1', 'F2', 'F3'].indexOf(key);
    const act = place < 0 && actOf(commandOf(pressOf(event, isField(target))));
    if (place >= 0) {
      event.preventDefault();
      if (!repeat) keysOf()[place]!.act?.();
    } else if (key === 'Enter' && endsTyping(target)) (target as HTMLElement).blur();
    else if (act) {
      event.preventDefault();
      act();
    }
  });
  // A click must not leave a button focused: Enter and Space would press it again. What is dragged needs its press first.
  window.addEventListener('mousedown', (event) => {
    if (event.target instanceof Element && event.target.closest('button:not([draggable=true])')) event.preventDefault();
  });
  const letGo = ({ target }: Event) =>
    target instanceof Element && target.closest<HTMLElement>('button[draggable=true]')?.blur();
  window.addEventListener('click', (event) => event.detail > 0 && letGo(event));
  window.addEventListener('dragend', letGo);
}

export const toggleKeys = () => desk.set({ sheet: desk.get().sheet === 'keys' ? null : 'keys' });

function actOf(command: KeyCommand | null): (() => void) | undefined {
  if (command?.do === 'back') return leave;
  if (command?.do === 'keys') return toggleKeys;
  if (command?.do === 'find') return () => document.querySelector<HTMLElement>('[data-find]')?.focus();
  const isHere = isPlayer && !network.get().watched;
  if (command?.do === 'select') return () => (isHere ? chooseBy : chooseThereBy)(command.by);
  // The list of another player is in its operator's hands.
  if (!isHere) return undefined;
  if (command?.do === 'move') return () => moveChosen(command.by);
  return command?.do === 'delete' ? () => removeTrack(player.get().chosen) : undefined;
}

function leave(): void {
  desk.set({ sheet: null });
  (document.activeElement as HTMLElement | null)?.blur();
}
