import { state } from '../desk/state.ts';
import { accountLabel } from './deskSender.ts';

/** Offers the senders in use; the chosen one stays while it is among them. */
export function renderAccountSelect(selectId: string, placeholder: string): void {
  const select = document.getElementById(selectId) as HTMLSelectElement | null;
  if (!select) return;
  const active = state.accounts.filter(({ isActive }) => isActive);
  const chosen =
    active.find(({ id }) => String(id) === select.value) ?? active.find(({ isDefault }) => isDefault) ?? active[0];
  select.replaceChildren(
    new Option(placeholder, ''),
    ...active.map((sender) => new Option(accountLabel(sender), String(sender.id), sender.isDefault)),
  );
  select.value = String(chosen?.id ?? '');
}
