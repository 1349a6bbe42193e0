import type { OnAir } from '../../../shared/air.ts';
import { asText } from '../../../shared/looseValues.ts';
import type { GraphicCommand } from '../../../shared/protocol.ts';
import { INFO_TEMPLATE, type WebPageRow } from '../../../shared/rundown.ts';
import { keyOf, lengthOf, type Row } from './rundown.ts';

export const LAYERS = [
  { value: -1, label: 'Behind graphics' },
  { value: 1, label: 'Over graphics' },
];
const HIGHEST = 999;

/** What a new row is until somebody types an address. */
export const newPage = {
  template: INFO_TEMPLATE,
  fields: '',
  duration: 0,
  ...({ action: 'web', url: '', priority: LAYERS[0]!.value } satisfies WebPageRow),
};

/** The address as a browser takes it; empty as long as there is none. */
export function addressIn({ url }: Record<string, unknown>): string {
  const typed = asText(url).trim();
  const address = /^[a-z][a-z\d+.-]*:/i.test(typed) ? typed : `https://${typed}`;
  return typed && URL.canParse(address) ? new URL(address).href : typed;
}

/** What is read of an address: where it leads, not how. */
export const shortAddress = (values: Record<string, unknown>) =>
  addressIn(values)
    .replace(/^https?:\/\//, '')
    .replace(/\/$/, '');

export function priorityIn({ priority }: Record<string, unknown>): number {
  const isOne = Number.isInteger(priority) && Math.abs(priority as number) <= HIGHEST;
  return isOne ? (priority as number) : LAYERS[0]!.value;
}

export const isOver = (values: Record<string, unknown>) => priorityIn(values) >= 0;
export const layerOf = (values: Record<string, unknown>) => LAYERS[isOver(values) ? 1 : 0]!.label;

/** The desktop's window opens what its own row says: this tells the others. */
export const pageCommand = (row: Row): GraphicCommand => ({
  itemId: keyOf(row),
  template: '',
  action: 'web',
  animation: 'animate-in',
  url: addressIn(row),
  priority: priorityIn(row),
  hold: lengthOf(row),
  sentTo: row.renderTarget,
});

/** What differs from the page that is shown, beside its length and outputs. */
export function pageChanges(row: Row, { command }: OnAir): { name: string; label: string; was: string }[] {
  const isMoved = addressIn(row) !== command.url;
  const isRaised = isOver(row) !== isOver(command);
  return [
    ...(isMoved ? [{ name: 'url', label: 'Address', was: shortAddress(command) }] : []),
    ...(isRaised ? [{ name: 'priority', label: 'Layer', was: layerOf(command).toLowerCase() }] : []),
  ];
}
