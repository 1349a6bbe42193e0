import { state } from '../desk/state.ts';
import { accountLabel } from './deskSender.ts';

const active = () => state.accounts.filter(({ isActive }) => isActive);

/** Offers the senders in use; the chosen one stays while it is among them. */
export function renderAccountSelect(selectId: string, placeholder: string): void {
  const select = document.getElementById(selectId) as HTMLSelectElement | null;
  if (!select) return;
  const { value } = select;
  select.replaceChildren(
    new Option(placeholder, ''),
    ...active().map((sender) => new Option(accountLabel(sender), String(sender.id), sender.isDefault)),
  );
  select.setCustomValidity(active().length > 0 ? '' : 'No sender is ready yet: add one under “Senders”.');
  chooseAccount(select, value);
}

/** The first of these that is in use; otherwise the default one. */
export function chooseAccount(select: HTMLSelectElement, ...wanted: string[]): void {
  const offered = active();
  const id = wanted.find((value) => offered.some((sender) => String(sender.id) === value));
  select.value = id ?? String((offered.find(({ isDefault }) => isDefault) ?? offered[0])?.id ?? '');
}
