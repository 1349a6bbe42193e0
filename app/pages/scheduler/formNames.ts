import type { Block } from './model.ts';

const names = new Map<number, string>();

/** What pages that were opened from a booking's form call it, also after the form was closed and opened again. */
export function formNameOf({ id }: Partial<Block>): string {
  if (id === undefined) return `new-${Date.now()}-${Math.random().toString(36).slice(2)}`;
  return names.get(id) ?? `booking-${id}`;
}

/** A new booking has its number now, and pages that know its first form still find it. */
export const keepFormName = (id: number, form: string) => names.set(id, form);
